import { t } from '../i18n/i18n.ts'

/** The names under which the libraries store the folders that they make themselves. */
const BUILT_IN_NAMES: Record<string, string> = {
  'Misc': 'project.orphanageProjectName',
  'Default Live Contexts': 'kit.studio.builtInFolders.liveContexts',
  'Default Prompts': 'kit.studio.builtInFolders.prompts',
  'Default Tools': 'kit.studio.builtInFolders.tools',
  'Default Toolsets': 'kit.studio.builtInFolders.toolsets',
  'Default Turnstiles': 'kit.studio.builtInFolders.turnstiles',
}

/** What a folder is called on the screen: the libraries' own have a name in each language, until the user gives them another. */
export function folderName({ id, name }: { id: string, name: string }): string {
  return id.startsWith('__VORN__') && BUILT_IN_NAMES[name] ? t(BUILT_IN_NAMES[name]) : name
}
