import type { HostPageTexts } from '#shared/channels/shell.ts'

/** What the pages say that stand in for dialogs of the system. The program's own page replaces them by those of its language. */
export const pageTexts: HostPageTexts = {
  language: 'en',
  region: 'Choose a region',
  regionHint: 'Draw a region, or take the whole screen.',
  attach: 'Attach',
  open: 'Open',
  parentFolder: 'Parent folder',
  folder: 'Folder',
  entries: 'Files and folders',
  cancel: 'Cancel',
}
