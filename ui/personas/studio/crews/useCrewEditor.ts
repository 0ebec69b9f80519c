/*
 * Holds the state of one crew while it is edited, or of a new one if no id is given. load comes
 * first: it fills stored from the crew, lays kept typing over it as draft, and then sets isLoaded,
 * on which the dirty check and the watcher depend. save writes the draft through the crews store
 * and makes the saved copy the new stored.
 */
import type { CrewRow } from '#ui/data/schema/schema.ts'
import { computed, ref, shallowRef, watch } from 'vue'
import { z } from 'zod'
import { t } from '#ui/core/i18n/i18n.ts'
import { copyRecord, tryParseJson } from '#ui/core/json.ts'
import { tellDone, tellError } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { useDraft } from '#ui/core/typing/drafts.ts'
import { useCrewsStore } from '../../library/crewsStore.ts'
import { usePersonasStore } from '../../library/personasStore.ts'

export type CrewDraft = Pick<CrewRow, 'name' | 'description' | 'colorIcon' | 'responseMode'> & {
  /**
   * A row may lack a mode but a draft may not, so load fills it in.
   */
  contextMode: NonNullable<CrewRow['contextMode']>
  personaIds: string[]
}

/** `before`: what was stored when the draft was typed. */
const keptDraft = z.looseObject({ name: z.string(), personaIds: z.string().array(), before: z.looseObject({}).optional() })
const emptyCrew = (): CrewDraft => ({ name: '', description: null, colorIcon: null, responseMode: 'auto', contextMode: 'contextual', personaIds: [] })

/** A crew while it is edited. What was not saved is there again when it opens the next time. */
export function useCrewEditor(crewId?: string) {
  const store = useCrewsStore()
  const personas = usePersonasStore()
  const crew = computed(() => crewId ? store.findCrewById(crewId) : undefined)
  const draft = ref(emptyCrew())
  const stored = shallowRef(emptyCrew())
  const isLoaded = ref(false)
  const hasFailed = ref(false)
  const isSaving = ref(false)
  // Waits for isLoaded, as each crew would seem gone before the store is filled. A new crew is
  // never gone.
  const isGone = computed(() => isLoaded.value && crewId !== undefined && !crew.value)
  // Key order counts in this comparison. load keeps it alike by spreading stored first.
  const isDirty = computed(() => isLoaded.value && !isGone.value && JSON.stringify(draft.value) !== JSON.stringify(stored.value))

  const unsaved = useDraft(() => `crew:${crewId ?? 'new'}`)
  // Does nothing before loading, so the empty starting draft cannot overwrite kept typing. Later a
  // changed draft is kept with its before, and an unchanged one clears the entry.
  watch([isDirty, draft], () => isLoaded.value && (unsaved.value = isDirty.value ? JSON.stringify({ ...draft.value, before: stored.value }) : undefined), {
    deep: true,
  })

  async function load(): Promise<void> {
    hasFailed.value = !(await Promise.all([store.loadCrews(), personas.loadPersonas()])).every(Boolean)
    if (hasFailed.value)
      return
    if (crew.value) {
      const { name, description, colorIcon, responseMode, contextMode, personas } = crew.value
      // A stored crew without a context mode counts as 'independent', whereas a new one starts as
      // 'contextual'.
      stored.value = copyRecord({
        name,
        description,
        colorIcon,
        responseMode,
        contextMode: contextMode ?? 'independent',
        personaIds: personas.map(({ personaId }) => personaId),
      })
    }
    // An entry that does not fit the schema yields no fields, which leaves the draft equal to
    // stored.
    const { before, ...kept } = keptDraft.safeParse(tryParseJson(unsaved.value)).data ?? {}
    // Untouched fields may have been changed elsewhere since.
    const typed = Object.entries(kept).filter(([field, value]) => !before || JSON.stringify(value) !== JSON.stringify(before[field]))
    // If before and the kept draft both say "A" and the crew is now called "B", the name was not
    // typed and the draft shows "B". Without a before, all kept fields count as typed.
    draft.value = copyRecord({ ...stored.value, ...Object.fromEntries(typed) })
    isLoaded.value = true
  }

  /** Members who stay keep whether they answer unasked. */
  async function saveMembers(id: string, wanted: string[]): Promise<void> {
    // Reads the store anew each time, as the reordering needs the member ids of personas added
    // just before.
    const members = () => store.findCrewById(id)?.personas ?? []
    for (const member of members().filter(({ personaId }) => !wanted.includes(personaId)))
      await Result.orThrow(store.removePersonaFromCrew(member.id))
    for (const personaId of wanted.filter(id => !members().some(member => member.personaId === id)))
      await Result.orThrow(store.addPersonaToCrew(id, personaId))
    // Takes member ids, not persona ids, so it must come after the adding. A persona without a
    // member row is left out.
    await Result.orThrow(store.reorderCrewPersonas(wanted.flatMap(id => members().find(({ personaId }) => personaId === id)?.id ?? [])))
  }

  /** Answers the crew's id. */
  async function save(folderId?: string): Promise<string | undefined> {
    if (isSaving.value || isGone.value)
      return undefined
    isSaving.value = true
    // Some personas may have been deleted since they were chosen.
    if (await personas.loadPersonas())
      draft.value.personaIds = draft.value.personaIds.filter(id => personas.personas.some(persona => persona.id === id))
    // A copy, so typing can go on during the save. What is typed meanwhile stays in draft only and
    // leaves it dirty afterwards.
    const saving = copyRecord(draft.value)
    // Only the store gets the trimmed name. The copy keeps "Crew " as typed, so the draft still
    // equals it after saving.
    const { personaIds, ...crew } = { ...saving, name: saving.name.trim() }
    const saved = await Result.from(async () => {
      if (!crewId) {
        return (await store.createCrew({ ...crew, personaIds, folderId })).unwrap().id
      }
      await Result.orThrow(store.updateCrew(crewId, crew))
      await saveMembers(crewId, personaIds)
      return crewId
    })
    isSaving.value = false
    if (saved.isErr) {
      tellError(t('personaStudio.crews.saveError'))
      return undefined
    }
    stored.value = saving
    tellDone(t('personaStudio.crews.saved'))
    // The new crew's own page goes on with what was typed while saving.
    if (!crewId && isDirty.value)
      useDraft(() => `crew:${saved.value}`).value = JSON.stringify(draft.value)
    if (!crewId) {
      // Comes after the isDirty check, which needs isLoaded, and before the clearing, so the
      // watcher does not keep the draft under "new" again.
      isLoaded.value = false
      unsaved.value = undefined
    }
    return saved.value
  }

  return { draft, isLoaded, hasFailed, isSaving, isGone, isDirty, load, save, discard: () => void (draft.value = copyRecord(stored.value)) }
}
