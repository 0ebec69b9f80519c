/*
 * Builds a fixed list of fifteen video models by combining five pairs of version and speed with
 * three kinds of input.
 */
import type { ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'

/**
 * The pair "2.0" and "fast" with "text-to-video" gives
 * "bytedance/seedance-2.0/fast/text-to-video", labelled "Seedance 2.0 Fast Text to Video".
 */
const versions = [['2.0', ''], ['2.0', 'fast'], ['2.0', 'mini'], ['2.5', ''], ['2.5', 'flash']] as const
const kinds = [
  ['text-to-video', 'Text to Video'],
  ['image-to-video', 'Image to Video'],
  ['reference-to-video', 'Reference to Video'],
] as const

/** The video models of a vendor that has no list. */
export const SEEDANCE_MODELS: ProviderModelEntry[] = versions.flatMap(([version, speed]) => kinds.map(([kind, name]) => ({
  id: ['bytedance', `seedance-${version}`, speed, kind].filter(Boolean).join('/'),
  label: ['Seedance', version, speed && speed[0]!.toUpperCase() + speed.slice(1), name].filter(Boolean).join(' '),
  purpose: kind === 'text-to-video' ? { video: true } : { video: true, vision: true },
})))
