import type { Editor } from '@tiptap/core'
import type { Ref } from 'vue'
import type { AskForge } from './askForge.ts'
import type { ForgePromptId } from './forgePromptTexts.ts'
import { getHTMLFromFragment } from '@tiptap/core'
import { DOMParser as DocumentParser, Slice } from '@tiptap/pm/model'
import { onScopeDispose, shallowRef } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { readTagged, USE_TAGS } from '#ui/models/oneShot/taggedAnswer.ts'
import { documentToMarkdownNow, markdownToDocument } from '../document/documentHtml.ts'
import { rewrittenRange, setRewrittenRange } from '../editor/rewrittenRange.ts'
import { selectionPrompt } from './forgePromptTexts.ts'

const TOAST_TIME = 5000

/** Words go out as they are, anything with a form as markdown. */
function selectedText({ state: { doc, selection: { from, to } }, schema }: Editor): string {
  const { content } = doc.slice(from, to)
  let isPlain = content.childCount === 1 && content.firstChild!.inlineContent
  content.descendants(node => void (isPlain &&= node.marks.length === 0 && (node.isText || node.isTextblock)))
  return isPlain ? doc.textBetween(from, to) : documentToMarkdownNow(getHTMLFromFragment(content, schema))
}

/** As pasted text does, one paragraph joins the line that it comes into. */
function sliceOf({ schema }: Editor, html: string): Slice {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  const { content } = DocumentParser.fromSchema(schema).parse(body)
  return Slice.maxOpen(content)
}

/** What a model does to a document. Nothing changes before its answer is whole, and what a person wrote meanwhile is never replaced. */
export function useForgeRewrites(editor: () => Editor | undefined, ask: AskForge, isBusy: Ref<boolean>) {
  const toast = useAppToast()
  /** The document to come, while it is being written. */
  const preview = shallowRef('')
  const running = shallowRef<AbortController>()

  function report(summary: string, detail?: string): void {
    toast.add({ severity: 'error', summary, detail, life: TOAST_TIME })
  }

  /** Answers what the model wrote; nothing when it was stopped, has failed or said nothing. */
  async function run(prompt: string, own: AbortController, onText?: (text: string) => void): Promise<string | undefined> {
    const result = await ask({ prompt, signal: own.signal, onText: text => own.signal.aborted || onText?.(text) })
    if (own.signal.aborted)
      return undefined
    if (result.isErr)
      logError('Failed to apply prompt', result.error)
    const text = result.isOk ? readTagged(result.value.message) : ''
    if (!text)
      report(t('forge.rewriteFailed'), result.isErr ? result.error.message : t('forge.rewriteEmpty'))
    return text ? markdownToDocument(text) : undefined
  }

  /** Buttons that are replaced by Stop, and back, lose the focus: the text gets it. */
  function takeKeyboardBack(): void {
    const current = editor()
    if (document.activeElement === document.body && current && !current.isDestroyed)
      current.commands.focus(null, { scrollIntoView: false })
  }

  async function whileBusy(work: (own: AbortController) => Promise<boolean>): Promise<boolean> {
    stop()
    const own = running.value = new AbortController()
    isBusy.value = true
    try {
      return await work(own)
    }
    catch (error) {
      logError('Failed to apply prompt', error)
      report(t('forge.rewriteFailed'), error instanceof Error ? error.message : undefined)
      return false
    }
    finally {
      if (running.value === own)
        stop()
      setTimeout(takeKeyboardBack)
    }
  }

  function stop(): void {
    running.value?.abort()
    running.value = undefined
    isBusy.value = false
    preview.value = ''
    const current = editor()
    if (!current || current.isDestroyed)
      return
    if (!current.isEditable)
      current.setEditable(true, false)
    if (rewrittenRange(current.state))
      current.view.dispatch(setRewrittenRange(current.state.tr, null))
  }
  onScopeDispose(() => {
    if (!running.value)
      return
    running.value.abort()
    report(t('forge.rewriteFailed'))
  })

  return {
    preview,
    stop,
    /** Called after each step of the editor: when the user writes into the same text, the model stops. */
    yieldToWriter(): void {
      if (!running.value || !rewrittenRange(editor()!.state)?.isChanged)
        return
      report(t('forge.rewriteOvertaken'))
      stop()
    },
    applyForgeSelectionPrompt: (id: ForgePromptId): Promise<boolean> => whileBusy(async (own) => {
      const { view, state } = editor()!
      view.dispatch(setRewrittenRange(state.tr, state.selection))
      const html = await run(selectionPrompt(id, selectedText(editor()!)), own)
      const range = html !== undefined && !own.signal.aborted && rewrittenRange(view.state)
      if (!range)
        return false
      view.dispatch(setRewrittenRange(view.state.tr.replaceRange(range.from, range.to, sliceOf(editor()!, html)), null))
      return true
    }),
    rewriteDocument: (prompt: string): Promise<boolean> => whileBusy(async (own) => {
      // Locks the text, which is about to be replaced.
      editor()!.setEditable(false, false)
      const html = await run(`${prompt}\n\n${USE_TAGS}`, own, text => preview.value = readTagged(text) || preview.value)
      if (html === undefined || own.signal.aborted)
        return false
      return editor()!.commands.setContent(html, { emitUpdate: true })
    }),
  }
}
