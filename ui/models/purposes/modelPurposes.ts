import type { ModelPurpose, ModelPurposes } from '#ui/data/schema/modelInfo.ts'

/** What a model can do, in the order in which forms and filters offer it. */
const icons: Record<ModelPurpose, string> = {
  text: 'tabler:letter-case',
  vision: 'tabler:eye',
  coding: 'tabler:code',
  embedding: 'tabler:vector',
  tools: 'tabler:tools',
  streaming: 'tabler:wave-sine',
  image: 'tabler:photo',
  video: 'tabler:video',
  thinking: 'tabler:bulb',
}

/** Drawn for a purpose without an icon of its own. */
export const UNKNOWN_PURPOSE_ICON = 'tabler:circle-dashed'

export const ALL_PURPOSES = Object.keys(icons) as readonly ModelPurpose[]

export const modelPurposeIcon = (purpose: string): string | undefined => icons[purpose as ModelPurpose]

export const purposesOfRecord = (record: ModelPurposes | null | undefined): ModelPurpose[] => ALL_PURPOSES.filter(purpose => record?.[purpose])

/** Streaming counts as given unless the record denies it. */
export function recordOfPurposes(purposes: readonly ModelPurpose[]): ModelPurposes {
  return { streaming: false, ...Object.fromEntries(purposes.map(purpose => [purpose, true])) }
}
