/*
 * Gets paths from the user through the desktop's dialog, or through a dialog for typing if the
 * first one fails. choosePath builds on choosePaths and takes the first path of its answer.
 */
import type { OpenDialogOptions } from '#shared/channels/shell.ts'
import { useOverlay } from '@nuxt/ui/composables'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { Result } from '#ui/core/result.ts'
import PathDialog from './PathDialog.vue'

/**
 * Accepts "/a", "\a" and "C:\a", but not "a/b" or "C:a".
 */
const isAbsolute = (path: string) => /^(?:[/\\]|[a-z]:[/\\])/i.test(path)

/**
 * Checks for typed paths only; what the desktop's dialog returns is passed on as it is. "new"
 * looks at the form alone, so the path need not exist.
 */
const usable = {
  files: async (path: string) => isAbsolute(path) && !(await requireDesktopApi().sendAndReceive('knowledgeStackV2:fetchFileInfo', path)).error,
  folders: async (path: string) => isAbsolute(path) && await requireDesktopApi().isDirectory(path),
  new: async (path: string) => isAbsolute(path),
}

/** Lets the user choose on the disk; answers nothing after "Cancel". If the system cannot show its dialog, the user types the paths. */
export async function choosePaths(kind: keyof typeof usable, header: string, showDialog: () => Promise<string[]>, initial?: string): Promise<string[]> {
  // An empty list is a success, too, so a cancelled dialog does not lead to the one for typing.
  const chosen = await Result.from(showDialog)
  return chosen.isOk ? chosen.value : useOverlay().create(PathDialog, { destroyOnClose: true }).open({ header, initial, isUsable: usable[kind] }).result
}

/** One file, or one folder. */
export async function choosePath(options: OpenDialogOptions & { title: string }): Promise<string | undefined> {
  const showDialog = async () => (await requireDesktopApi().sendAndReceive('openDialog', 'showOpenDialog', options)).filePaths
  const [path] = await choosePaths(options.properties?.includes('openDirectory') ? 'folders' : 'files', options.title, showDialog)
  return path
}
