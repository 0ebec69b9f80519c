import type { SplitPresetRow } from '#ui/data/schema/schema.ts'
import { shallowRef } from 'vue'

/** The hub is open: at a preset, or at the first one. */
export const openedHub = shallowRef<{ presetId?: string }>()

/** The splits of the open conversation are being saved: as a new preset, or into one that exists. */
export const savingSplits = shallowRef<{ preset?: SplitPresetRow }>()
