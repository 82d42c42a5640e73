export function preparePreinstalledSkills(): void
