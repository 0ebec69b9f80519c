import type { ModelPurpose } from '#ui/data/schema/modelInfo.ts'

const purpose = <const T extends ModelPurpose>(value: T) => ({ label: `modelPurpose.${value}`, value })

/** What a model can do, in the order in which filters and forms offer it. */
export const MODEL_PURPOSES = {
  TEXT: purpose('text'),
  VISION: purpose('vision'),
  CODING: purpose('coding'),
  EMBEDDING: purpose('embedding'),
  TOOLS: purpose('tools'),
  STREAMING: purpose('streaming'),
  IMAGE: purpose('image'),
  VIDEO: purpose('video'),
  THINKING: purpose('thinking'),
}
