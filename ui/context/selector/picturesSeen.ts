import { useLanguageModelInfoStore } from '#ui/chat/split/languageModelInfoStore.ts'

/** False while a split's model is known to take texts only. */
export function canModelSeePictures(ownerId: string): boolean {
  const { languageModelInfo, modelSupportsVision } = useLanguageModelInfoStore(ownerId)
  return !languageModelInfo.languageModel || modelSupportsVision
}
