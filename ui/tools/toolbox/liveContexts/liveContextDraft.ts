/*
 * Holds the form state of a live context from opening to saving. The fields are kept as text;
 * computed values turn them into headers and a payload, which saving, the placeholder search and
 * the trial all share. Unsaved changes are found by comparing the state's JSON with the copy from
 * the last save, so `kept` must be renewed whenever the state changes without the user.
 */
import type { LiveContextPayload, LiveContextRow } from '#ui/data/schema/schema.ts'
import { computed, reactive, ref } from 'vue'
import { isRecord } from '#shared/isRecord.ts'
import { translateDesktopError } from '#ui/core/i18n/desktopErrors.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { logError } from '#ui/core/log/log.ts'
import { tellDone, tellError } from '#ui/core/notices/toast.ts'
import { CUSTOMIZABLE_PROMPTS_CONFIG } from '#ui/models/prompts/builtInPrompts.ts'
import { getActiveCustomPrompt } from '#ui/models/prompts/customPrompts.ts'
import { useLiveContextsStore } from '../../library/liveContextsStore.ts'
import { collectLiveContextPlaceholders, modeOf } from '../../liveContexts/placeholders.ts'
import { useLiveContextTrial } from './liveContextTrial.ts'

/**
 * Prefilled for a new live context only; a stored one without a function shows an empty field.
 */
const WHOLE_ANSWER = 'return JSON.stringify(data)'
/** The content is added after the prompt. */
const withoutMarker = (prompt: string) => prompt.replace('{CONTENT}', '').trim()

/** A live context while it is written and tried. */
export function useLiveContextDraft({ liveContext, folderId }: { liveContext?: LiveContextRow, folderId: string }) {
  const store = useLiveContextsStore()
  const payload = liveContext?.payload
  // A stored live context keeps an empty prompt empty; the default prompt is only for new ones.
  // Any stored method other than `post` is shown as `get`.
  const state = reactive({
    name: liveContext?.name ?? '',
    notes: liveContext?.notes ?? '',
    prompt: liveContext ? liveContext.prompt ?? '' : withoutMarker(CUSTOMIZABLE_PROMPTS_CONFIG.liveContextDefault.defaultPrompt),
    mode: liveContext ? modeOf(liveContext) : 'push',
    method: payload?.method === 'post' ? 'post' : 'get' as 'get' | 'post',
    url: payload?.url ?? '',
    headers: payload?.headers && Object.keys(payload.headers).length > 0 ? JSON.stringify(payload.headers, null, 2) : '',
    body: payload?.body ?? '',
    processingFunction: liveContext ? payload?.processingFunction ?? '' : WHOLE_ANSWER,
  })
  const seen = computed(() => JSON.stringify(state))
  const kept = ref(seen.value)
  const isSaving = ref(false)
  void store.loadLiveContexts()

  // The user's own default prompt arrives later than the form. It replaces the built-in one only
  // if that is still untouched.
  if (!liveContext) {
    const builtIn = state.prompt
    void getActiveCustomPrompt('liveContextDefault').then((own) => {
      if (!own || state.prompt !== builtIn)
        return
      // Has to be read before the prompt changes. A form that was unchanged stays so, while edits
      // in other fields still count as unsaved.
      const wasDirty = seen.value !== kept.value
      state.prompt = withoutMarker(own)
      if (!wasDirty)
        kept.value = seen.value
    })
  }

  // Tells three cases apart: `null` for an empty field, `undefined` for text that is not a JSON
  // object, and otherwise the headers. Values become text, so `{"X-Count": 5}` gives "5".
  const headers = computed((): Record<string, string> | null | undefined => {
    if (!state.headers.trim())
      return null
    const parsed = tryParseJson(state.headers)
    return isRecord(parsed)
      ? Object.fromEntries(Object.entries(parsed).map(([name, value]) => [name, typeof value === 'string' ? value : JSON.stringify(value)]))
      : undefined
  })
  const isHeadersValid = computed(() => headers.value !== undefined)
  // Leaves out the live context itself, so keeping its name is no conflict. A new one has no `id`
  // and is compared with all.
  const isDuplicate = computed(() => store.liveContexts.some(({ id, name }) => id !== liveContext?.id && name === state.name.trim()))
  const canSave = computed(() => state.name.trim() !== '' && state.url.trim() !== '' && !isDuplicate.value && isHeadersValid.value)

  // Invalid headers turn into `null` here, so `save` and the trial check their validity
  // separately.
  const builtPayload = computed((): LiveContextPayload => ({
    url: state.url.trim(),
    method: state.method,
    headers: headers.value ?? null,
    body: state.body.trim() || null,
    processingFunction: state.processingFunction.trim() || null,
  }))

  /** The stored live context; nothing when it was not possible, which the user has been told. */
  async function save(): Promise<LiveContextRow | undefined> {
    // The second condition keeps a double click from storing a new live context twice.
    if (!canSave.value || isSaving.value)
      return undefined
    isSaving.value = true
    // Remembers what is being sent. Edits made during the wait differ from it and so remain
    // unsaved changes.
    const written = seen.value
    try {
      // Other `extras` are carried over. The mode stored is the user's choice, even while required
      // placeholders force `pull`.
      const values = {
        name: state.name.trim(),
        notes: state.notes.trim() || null,
        prompt: state.prompt.trim() || null,
        payload: builtPayload.value,
        extras: { ...liveContext?.extras, mode: state.mode },
      }
      // The type and folder are given only on creation, so an update does not send them.
      const saved = liveContext
        ? await store.updateLiveContext(liveContext.id, values)
        : await store.saveLiveContext({ ...values, type: 'httpEndpoint', folderId })
      if (saved.isErr) {
        logError('Failed to save a live context', saved.error)
        tellError(t('liveContexts.notSaved', { error: translateDesktopError(saved.error.message) }), 8000)
        return undefined
      }
      kept.value = written
      tellDone(t(liveContext ? 'liveContexts.updated' : 'liveContexts.saved'))
      return saved.value
    }
    finally {
      // Also reached after a failure, so the user can try again.
      isSaving.value = false
    }
  }

  // Looks through payload and prompt together. Placeholders in headers count only while the
  // headers are valid.
  const placeholders = computed(() => collectLiveContextPlaceholders({ payload: builtPayload.value, prompt: state.prompt }))
  /** Only a model can fill in required placeholders. */
  const isPullOnly = computed(() => placeholders.value.some(({ required }) => required))
  /** How the live context will run, whatever the user has chosen. */
  const mode = computed(() => isPullOnly.value ? 'pull' : state.mode)

  return {
    state,
    mode,
    isPullOnly,
    canSave,
    isDuplicate,
    isHeadersValid,
    isSaving,
    isDirty: computed(() => seen.value !== kept.value),
    isNew: !liveContext,
    save,
    testing: useLiveContextTrial({ payload: () => isHeadersValid.value ? builtPayload.value : undefined, placeholders: () => placeholders.value }),
  }
}

export type LiveContextDraft = ReturnType<typeof useLiveContextDraft>
