import type { ComputedRef } from 'vue'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { TurnstileRow } from '#ui/data/schema/schema.ts'
import type { TurnstileEntry } from '#ui/data/schema/turnstileEntries.ts'
import type { NewTurnstile } from '#ui/data/turnstiles/turnstiles.ts'
import type { PaletteColor } from '#ui/kit/appearance/colors.ts'
import type { CatalogueIcon } from '#ui/kit/icons/iconCatalogue.ts'
import type { StepKind } from '../../steps/stepKinds.ts'
import type { StepDraft } from './stepDraft.ts'
import { computed } from 'vue'
import { generateId } from '#ui/core/generateId.ts'
import { copyRecord } from '#ui/core/json.ts'
import { toPaletteColor } from '#ui/kit/appearance/colors.ts'
import { toCatalogueIcon } from '#ui/kit/icons/iconCatalogue.ts'
import { openStep, storeStep } from './stepDraft.ts'

/** Stored already, or made now and without an id. */
export type EditableTurnstile = TurnstileRow | NewTurnstile

export interface TurnstileDraft {
  name: string
  description: string
  icon: CatalogueIcon | null
  color: PaletteColor | null
  /** For all steps without a model of their own. */
  fallbackModelInfo: ModelInfo | null
  steps: StepDraft[]
}

/** The same turnstile always gives the same draft, also when its steps have no ids yet. */
export function openTurnstile({ id = 'new', name, description, colorIcon, fallbackModelInfo, entries }: EditableTurnstile): TurnstileDraft {
  const steps = entries.map((entry, index) => openStep(entry, `${id}-${index}`))
  const isTaken = ({ id }: StepDraft, index: number) => steps.findIndex(step => step.id === id) < index
  return {
    name: name ?? '',
    description: description ?? '',
    icon: toCatalogueIcon(colorIcon?.name),
    color: toPaletteColor(colorIcon?.color),
    fallbackModelInfo: copyRecord(fallbackModelInfo) ?? null,
    steps: steps.map((step, index) => isTaken(step, index) ? { ...step, id: `${id}-${index}` } : step),
  }
}

const storedSteps = new WeakMap<StepDraft, ComputedRef<TurnstileEntry>>()

/** Converts only the step that has changed, not the hundreds beside it. */
function storeChangedStep(step: StepDraft): TurnstileEntry {
  const stored = storedSteps.get(step) ?? computed(() => storeStep(step))
  storedSteps.set(step, stored)
  return stored.value
}

export function storeTurnstile(turnstile: EditableTurnstile, { name, description, icon, color, fallbackModelInfo, steps }: TurnstileDraft): EditableTurnstile {
  return {
    ...turnstile,
    name,
    // Not `undefined`: an update skips such fields, and the old value would stay.
    description: description.trim() || null,
    colorIcon: icon ? { name: icon.icon, color: color?.color } : null,
    fallbackModelInfo: copyRecord(fallbackModelInfo),
    entries: steps.map(storeChangedStep),
  }
}

/** How many loops each step lies in. The ends of a loop stand outside it. */
export function loopDepths(steps: readonly Pick<StepDraft, 'kind' | 'loopId'>[]): number[] {
  const open = new Set<string>()
  return steps.map(({ kind, loopId }) => {
    if (kind === 'loopEnd')
      open.delete(loopId)
    if (kind === 'loopStart' && loopId)
      open.add(loopId)
    return Math.max(0, open.size - (kind === 'loopStart' ? 1 : 0))
  })
}

/** A new step; a loop comes with its end, under a name that is free. */
export function newSteps(kind: StepKind, steps: readonly StepDraft[]): StepDraft[] {
  const make = (entry: object) => openStep(entry as StepDraft['entry'], generateId())
  if (kind === 'message')
    return [make({ prompt: '' })]
  if (kind === 'persona')
    return [make({ personaId: '', prompt: '' })]
  if (kind !== 'loopStart')
    return [make({ isMeta: true, type: kind })]
  let number = 1
  while (steps.some(({ loopId }) => loopId === `loop-${number}`))
    number++
  return (['loopStart', 'loopEnd'] as const).map(type => make({ isMeta: true, type, loopId: `loop-${number}` }))
}
