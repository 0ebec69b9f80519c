import { hintRenderedPart } from '#ui/chat/messages/content/hintRenderedPart.ts'
import { looksLikeWebAddress } from '#ui/chat/render/filePaths.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { fileManagerActionLabel, revealPathInFileManager } from '#ui/core/system/fileManager.ts'
import { addHint } from '#ui/kit/hint.ts'
import { usePreferredEditor } from '../editor/usePreferredEditor.ts'
import { absolutePath } from '../editor/workspacePaths.ts'

const hinted = new WeakSet<Element>()

const fileLinkAt = ({ target }: Event) => target instanceof Element ? target.closest<HTMLElement>('.prose .file-link') : null

/** A link to a path that has not the shape of a file, such as "src/chat". */
function pathLinkAt({ target }: Event) {
  return target instanceof Element ? target.closest<HTMLElement>('.prose a.link-disabled[data-url]:not([data-url*=":"])') : null
}

/** Code of one word with a slash, such as `src/chat`. */
function pathCodeAt({ target }: Event): HTMLElement | null {
  const code = target instanceof Element ? target.closest<HTMLElement>('.prose :not(pre, a) > code:not(.file-link)') : null
  const text = code?.textContent ?? ''
  return /[\\/]/.test(text) && !/\s/.test(text) && !looksLikeWebAddress(text) ? code : null
}

/** Files that an agent names open with a click. `folder` is where it works. */
export function useFileLinks(folder: () => string | null | undefined) {
  const { preferredEditor, openFile } = usePreferredEditor()
  const pathOf = ({ dataset }: HTMLElement) => absolutePath(dataset.filePath ?? dataset.url ?? '', folder())

  const asked = new WeakSet<Element>()
  /** Folders look like any other code until the pointer comes: only the disk knows them. */
  async function linkFolder(code: HTMLElement): Promise<void> {
    const text = code.textContent
    const path = absolutePath(text, folder())
    if (!path || asked.has(code))
      return
    asked.add(code)
    if (!await globalThis.desktopApi?.isDirectory(path))
      return
    Object.assign(code.dataset, { fileKind: 'directory', filePath: text, filePathRaw: text })
    code.classList.add('file-link')
  }

  /** Only the disk tells whether a path leads to a folder. */
  async function openPath(path: string): Promise<void> {
    if (await globalThis.desktopApi?.isDirectory(path))
      revealPathInFileManager(path)
    else
      await openFile(path)
  }

  return {
    /** Shows what a click does. Listen in the capturing phase, before the link handles the event. */
    hint(event: Event): void {
      const link = fileLinkAt(event)
      const code = link ? null : pathCodeAt(event)
      if (code)
        return void linkFolder(code)
      if (!link || !pathOf(link))
        return hintRenderedPart(event)
      if (hinted.has(link))
        return
      hinted.add(link)
      const manager = fileManagerActionLabel()
      const editor = link.dataset.fileKind === 'directory' ? undefined : preferredEditor.value?.name
      const action = editor ? `${t('agentMode.files.openIn', { editor })}\n${t('agentMode.files.altClick', { action: manager })}` : manager
      addHint(link, { content: `${link.dataset.filePathRaw}\n${action}`, delay: 300, placement: 'top' })
    },
    open(event: MouseEvent): void {
      const link = fileLinkAt(event) ?? pathLinkAt(event)
      const path = link && pathOf(link)
      if (!path)
        return
      event.preventDefault()
      if (event.altKey || link.dataset.fileKind === 'directory')
        revealPathInFileManager(path)
      else
        void (link.dataset.url ? openPath(path) : openFile(path))
    },
  }
}
