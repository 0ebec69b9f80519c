import { t } from '../i18n/i18n.ts'

/** Shows a file in its folder, or opens a folder. Does nothing in the web build. */
export function revealPathInFileManager(path: string): void {
  globalThis.desktopApi?.send('showInNativeFileManager', path)
}

export function fileManagerActionLabel(): string {
  const { isMac, isWin } = globalThis.desktopApi ?? {}
  return isMac ? t('showInNativeFileManager.mac') : isWin ? t('showInNativeFileManager.win') : t('showInNativeFileManager.lin')
}
