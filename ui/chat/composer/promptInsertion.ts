import { nextTick } from 'vue'
import { useKeyedState } from '#ui/core/keyedState.ts'
import { typeInto } from '#ui/core/typing/typeInto.ts'
import { formsOf } from '../quickCommands/useTypedSign.ts'

/** What a text field needs of a prompt from the library. */
export interface InsertablePrompt { text: string }

interface Insertion { index: number | null, triggeredByShortcut: boolean }

export const PROMPT_SHORTCUT = '/'

type TextField = HTMLElement & Pick<HTMLTextAreaElement, 'selectionStart' | 'setSelectionRange'>

/** Editors have `selectionStart`, too, as plain fields do. */
function findField(fieldId: string): TextField | undefined {
  const field = document.getElementById(fieldId)
  return field && 'selectionStart' in field ? field as TextField : undefined
}

/** Puts a prompt where the caret was, in place of the "/" that asked for it. */
export function insertPromptText(
  { currentText, promptText, insertIndex, removeShortcut }: { currentText: string, promptText: string, insertIndex?: number | null, removeShortcut?: boolean },
) {
  const start = Math.min(Math.max(insertIndex ?? currentText.length, 0), currentText.length)
  const end = removeShortcut && formsOf(PROMPT_SHORTCUT).includes(currentText[start]!) ? start + 1 : start
  return { text: currentText.slice(0, start) + promptText + currentText.slice(end), caretPosition: start + promptText.length }
}

/** Carries a prompt from a picker to the text field that asked for it, by the field's element id. The field's owner watches `activePrompt`. */
export function useActivePrompt(fieldId: string) {
  const activePrompt = useKeyedState<InsertablePrompt | undefined>(`useActivePrompt-activePrompt-${fieldId}`, () => undefined)
  const insertion = useKeyedState<Insertion | undefined>(`useActivePrompt-insertion-${fieldId}`, () => undefined)

  return {
    activePrompt,
    setActivePrompt(prompt: InsertablePrompt): void {
      activePrompt.value = prompt
    },
    /** Notes where the prompt will go: to the caret, before the picker takes the focus, or in place of the typed "/". */
    capturePromptInsertion({ shortcutAt }: { shortcutAt?: number } = {}): void {
      const index = shortcutAt ?? findField(fieldId)?.selectionStart ?? null
      insertion.value = { index, triggeredByShortcut: shortcutAt !== undefined }
    },
    /** The field's new text. The caret then stands behind what was inserted. */
    insertSelectedPrompt({ currentText, promptText }: { currentText: string, promptText: string }): string {
      const { text, caretPosition } = insertPromptText({
        currentText,
        promptText,
        insertIndex: insertion.value?.index ?? findField(fieldId)?.selectionStart,
        removeShortcut: insertion.value?.triggeredByShortcut,
      })
      activePrompt.value = insertion.value = undefined
      typeInto(findField(fieldId) ?? null, text)
      // If the text could not be typed in, the caller assigns it only now, and drawing it moves the caret to its end.
      void nextTick().then(() => nextTick()).then(() => {
        findField(fieldId)?.focus()
        findField(fieldId)?.setSelectionRange(caretPosition, caretPosition)
      })
      return text
    },
  }
}
