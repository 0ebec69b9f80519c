import type { Ref } from 'vue'
import { useEventListener } from '@vueuse/core'
import { computed, effectScope, shallowRef } from 'vue'
import { z } from 'zod'
import { onDeleted } from '../deletions.ts'
import { t } from '../i18n/i18n.ts'
import { tryParseJson } from '../json.ts'
import { logWarn } from '../log/log.ts'
import { useAppToast } from '../notices/toast.ts'

const PREFIX = 'draft:'
const WRITE_DELAY = 300
/** The browser's storage holds some five million characters, and the page's settings need some of them. */
const MAX_TOTAL = 4_000_000
/** One draft must not push out all others. */
const MAX_LENGTH = 1_000_000

const storedDraft = z.object({ text: z.string(), changedAt: z.number() })

const drafts = new Map<string, Ref<string | undefined>>()
const unwritten = new Set<string>()
/** The toasts about drafts that would not outlive a reload. */
const UNKEPT = 'unkeptDraft'
/** Drafts that could not be kept, of which the user has been told. */
const unkept = new Set<string>()
let writing: ReturnType<typeof setTimeout> | undefined
let isReady = false
/** True once the workspace is deleted: no draft is kept any more until the page reloads. */
let isOver = false
let ownPrefix = PREFIX

/** Call this before any draft is used. A workspace made of another one's archive has rows with the same ids, but not the same drafts. */
export function openDraftsOf(workspaceId: string): void {
  ownPrefix = `${PREFIX}${workspaceId}:`
  onDeleted('workspace', ids => isOver ||= ids.includes(workspaceId))
}

/**
 * Text that is written but not yet sent or saved. It outlives its component and a reload; setting undefined forgets it.
 * All who use the same key share it, so a key names its kind too: `edit:<message id>`.
 */
export function useDraft(key: () => string): Ref<string | undefined> {
  prepare()
  return computed({
    get: () => draftOf(key()).value,
    set: (text) => {
      draftOf(key()).value = text
      unwritten.add(key())
      writing ??= setTimeout(writeDrafts, WRITE_DELAY)
    },
  })
}

/** The same for a text field: an empty one has no draft. */
export function useDraftText(key: () => string): Ref<string> {
  const draft = useDraft(key)
  return computed({ get: () => draft.value ?? '', set: text => (draft.value = text || undefined) })
}

/** Forgets what was being written about deleted items. */
function forgetDraftsOf(ids: readonly string[]): void {
  writeDrafts()
  const isOfDeleted = (key: string) => key.split(':').some(part => ids.includes(part))
  drafts.forEach((draft, key) => isOfDeleted(key) && (draft.value = undefined))
  Object.keys(localStorage).filter(name => name.startsWith(ownPrefix) && isOfDeleted(name)).forEach(name => localStorage.removeItem(name))
}

/** For rows that are deleted with others and not announced: asks which of them still exist. Without an answer all drafts stay. */
export async function forgetDraftsOfMissing(kind: string, findExisting: (ids: string[]) => Promise<string[]>): Promise<void> {
  writeDrafts()
  const ids = Object.keys(localStorage).filter(name => name.startsWith(`${ownPrefix}${kind}:`)).map(name => name.split(':').at(-1)!)
  const existing = ids.length > 0 ? await findExisting(ids) : []
  forgetDraftsOf(ids.filter(id => !existing.includes(id)))
}

/** For rows that move into another workspace and get new ids there. A draft's key ends with the id of its row. */
export function takeDraftsAlong(workspaceId: string, newIds: ReadonlyMap<string, string>): void {
  writeDrafts()
  for (const name of Object.keys(localStorage).filter(name => name.startsWith(ownPrefix))) {
    const [, kind, id = ''] = /^(.*:)([^:]*)$/.exec(name.slice(ownPrefix.length)) ?? []
    if (newIds.has(id))
      store(`${PREFIX}${workspaceId}:${kind}${newIds.get(id)}`, localStorage.getItem(name)!)
  }
}

function draftOf(key: string): Ref<string | undefined> {
  if (!drafts.has(key))
    drafts.set(key, shallowRef(readStored(ownPrefix + key)?.text))
  return drafts.get(key)!
}

function readStored(name: string): z.infer<typeof storedDraft> | undefined {
  return storedDraft.safeParse(tryParseJson(localStorage.getItem(name))).data
}

/** All that has fields whose text is kept until it is saved. */
const WITH_DRAFTS = [
  'split',
  'message',
  'project',
  'persona',
  'crew',
  'userPersona',
  'splitPreset',
  'skill',
  'prompt',
  'turnstile',
  'knowledgeStack',
] as const

function prepare(): void {
  if (isReady)
    return
  isReady = true
  makeRoom()
  WITH_DRAFTS.forEach(kind => onDeleted(kind, forgetDraftsOf))
  effectScope(true).run(() => useEventListener(window, 'pagehide', writeDrafts))
}

/** Stores all changed drafts at once. Call this after changing one while the page closes. */
export function writeDrafts(): void {
  clearTimeout(writing)
  writing = undefined
  for (const key of isOver ? [] : unwritten) {
    const text = drafts.get(key)?.value
    // Packing a long text takes longer than typing the next letter.
    const isKept = text !== undefined && text.length <= MAX_LENGTH && store(ownPrefix + key, JSON.stringify({ text, changedAt: Date.now() }))
    if (!isKept)
      localStorage.removeItem(ownPrefix + key)
    if (!isKept && text !== undefined)
      tellUnkept(key)
    else if (unkept.delete(key))
      useAppToast().removeGroup(UNKEPT)
  }
  unwritten.clear()
}

function tellUnkept(key: string): void {
  if (unkept.has(key))
    return
  unkept.add(key)
  logWarn('A draft is too long to outlive a reload')
  useAppToast().add({ group: UNKEPT, severity: 'warn', summary: t('warning'), detail: t('composer.tooLongToKeep'), life: 15_000 })
}

/** Answers whether there was room. */
function store(name: string, value: string): boolean {
  function fits(): boolean {
    try {
      localStorage.setItem(name, value)
      return true
    }
    catch {
      return false
    }
  }
  return value.length <= MAX_LENGTH && (fits() || makeRoom(fits))
}

/** Gives up the oldest, one at a time, until what is new fits and all together leave room for others. */
function makeRoom(fits = () => true): boolean {
  const stored = Object.keys(localStorage).filter(name => name.startsWith(PREFIX)).map(name => ({ name, length: localStorage.getItem(name)!.length }))
  let total = stored.reduce((sum, { length }) => sum + length, 0)
  if (total <= MAX_TOTAL && fits())
    return true
  // Only the order of these times counts: a clock that jumps must not cost anybody a text.
  const changedAt = Object.fromEntries(stored.map(({ name }) => [name, readStored(name)?.changedAt ?? 0]))
  for (const { name, length } of stored.sort((a, b) => changedAt[a.name]! - changedAt[b.name]!)) {
    localStorage.removeItem(name)
    total -= length
    if (total <= MAX_TOTAL && fits())
      return true
  }
  return false
}

/** A restored backup has messages as they were: what was changed in them since must not be written over them. Call this before the page reloads. */
export function forgetEdits(): void {
  writeDrafts()
  drafts.forEach((draft, key) => key.startsWith('edit:') && (draft.value = undefined))
  Object.keys(localStorage).filter(name => /^draft:[^:]*:edit:/.test(name)).forEach(name => localStorage.removeItem(name))
}

/** When all data are cleared, what was not saved yet goes with them. */
export function forgetAllDrafts(): void {
  drafts.forEach(draft => draft.value = undefined)
  isOver = true
}
