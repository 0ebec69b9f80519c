import { nextTick, reactive } from 'vue'
import { onBeforeQuit } from '#ui/core/page/onBeforeQuit.ts'
import { writeDrafts } from '#ui/core/typing/drafts.ts'

interface ExpandableText {
  value: string
  header?: string
  /** For a field whose form keeps a draft: called with each change. */
  onChange?: (value: string) => void
  onSave?: (value: string) => void
}

/** One editor serves every text area of the program. */
const state = reactive({
  visible: false,
  value: '',
  header: '',
  onChange: undefined as ExpandableText['onChange'],
  onSave: undefined as ExpandableText['onSave'],
})

function open({ value, header = '', onChange, onSave }: ExpandableText): void {
  Object.assign(state, { value, header, onChange, onSave, visible: true })
}

function cancel(): void {
  state.visible = false
  state.onChange = undefined
  state.onSave = undefined
}

/** Hands the text back. Every way of closing the editor ends here, so that nothing typed is lost. */
function close(): void {
  const { onSave, value } = state
  cancel()
  onSave?.(value)
}

onBeforeQuit(async () => {
  close()
  // The form first has to take the text into its draft.
  await nextTick()
  writeDrafts()
})

export function useExpandableTextareaDialog() {
  return { state, open, close, cancel }
}
