/*
 * Lets the user choose a model file or folder, through the system's dialog in the app and a file
 * input in the browser. The app's result carries a path, the browser's the files themselves.
 */
import type { ModelSource } from '../../localEngine.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { choosePath } from '#ui/kit/overlays/choosePaths.ts'

const text = (name: string) => t(`modelHub.localModels.import.${name}`)

/** What the user chooses on the disk; nothing when that was cancelled. */
export async function pickModel(isFolder: boolean): Promise<ModelSource | undefined> {
  if (!isRunningAsApp)
    return pickInBrowser(isFolder)
  const path = await choosePath({
    title: text(isFolder ? 'selectFolder' : 'selectGguf'),
    properties: [isFolder ? 'openDirectory' : 'openFile'],
    ...!isFolder && { filters: [{ name: text('modelFiles'), extensions: ['gguf'] }] },
  })
  // Empty parts are skipped, so "/models/qwen/" still gives the name "qwen".
  return path ? { name: path.split(/[\\/]/).findLast(part => part)!, isFolder, path } : undefined
}

async function pickInBrowser(isFolder: boolean): Promise<ModelSource | undefined> {
  const input = Object.assign(document.createElement('input'), { type: 'file', webkitdirectory: isFolder, accept: isFolder ? '' : '.gguf' })
  const closed = Promise.withResolvers<void>()
  input.addEventListener('change', () => closed.resolve())
  // Without this event the promise would stay open for good when the user closes the dialog.
  input.addEventListener('cancel', () => closed.resolve())
  input.click()
  await closed.promise
  const files = [...input.files ?? []]
  // Relative paths begin with the chosen folder: "qwen/config.json" gives "qwen". A folder without
  // files yields no name and counts as cancelled.
  const name = isFolder ? files[0]?.webkitRelativePath.split('/')[0] : files[0]?.name
  return name ? { name, isFolder, files } : undefined
}
