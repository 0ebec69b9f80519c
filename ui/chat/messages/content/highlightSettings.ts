import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { lazyHighlightDefaults } from '../../render/lazyHighlightDefaults.ts'

const KEYS = SETTINGS_KEYS.RENDERER.HIGHLIGHT
const FAR_PX = 3000

/** How much code gets its colours, and when. */
export function readHighlightSettings() {
  const { settingRows } = useSettingsStore()
  const stored = (key: string) => settingRows.find(row => row.key === key)?.value
  return {
    isLazy: (stored(KEYS.LAZY_ENABLED) ?? '1') === '1',
    rootMargin: stored(KEYS.ROOT_MARGIN) || lazyHighlightDefaults.rootMargin,
    maxBlockChars: Number(stored(KEYS.MAX_BLOCK_CHARS_HIGHLIGHT)) || lazyHighlightDefaults.maxBlockCharsHighlight,
    /** Code further away than this loses its colours again; undefined keeps them. */
    releaseMargin: (stored(KEYS.DEHIGHLIGHT_ENABLED) ?? '1') === '1' ? `${Number(stored(KEYS.DEHIGHLIGHT_DISTANCE_PX)) || FAR_PX}px 0px` : undefined,
  }
}
