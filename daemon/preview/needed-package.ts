/** What a page without a build says of a file in `node_modules`, which neither its preview nor its players get. */
export function needsPackage(path: string): string {
  return `The page loads ${path}. Packages are installed on this computer only, so players wouldn't get it. Ask the agent to copy the file into the game, or to add a build with Vite.`
}

/** How the server of such a page refuses the file. */
export const PACKAGE_REFUSED = 'Packages are not part of the game'
