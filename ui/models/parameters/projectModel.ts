import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { useKeyedState } from '#ui/core/keyedState.ts'

/** The model chosen in a project's editor, until the project is saved. */
export const useProjectModel = (formId: string) => useKeyedState<ModelInfo | null>(`project-model-${formId}`, () => null)
