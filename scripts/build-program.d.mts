/**
 * Types the bundling module for TypeScript callers; the URL it returns names a bundle that already
 * exists.
 */
export function runProgram(program: string): Promise<void>
export function builtProgram(program: string): URL
