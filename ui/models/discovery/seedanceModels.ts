import type { ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'

const kinds = [
  ['text-to-video', 'Text to Video'],
  ['image-to-video', 'Image to Video'],
  ['reference-to-video', 'Reference to Video'],
] as const

/** The video models of a vendor that has no list. */
export const SEEDANCE_MODELS: ProviderModelEntry[] = kinds.flatMap(([path, name]) => {
  const purpose = path === 'text-to-video' ? { video: true } : { video: true, vision: true }
  return [
    { id: `bytedance/seedance-2.0/${path}`, label: `Seedance 2.0 ${name}`, purpose },
    { id: `bytedance/seedance-2.0/fast/${path}`, label: `Seedance 2.0 Fast ${name}`, purpose },
  ]
})
