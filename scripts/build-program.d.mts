export function builtProgram(program: string): URL
