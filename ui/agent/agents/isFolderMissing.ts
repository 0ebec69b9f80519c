import { isRunningAsApp, requireDesktopApi } from '#ui/core/desktop.ts'

/** The folder was renamed, moved or deleted. */
export const isFolderMissing = async (path: string | null): Promise<boolean> => Boolean(path) && isRunningAsApp && !await requireDesktopApi().isDirectory(path!)
