/*
 * Decides whether Enter sends a prompt and keeps that choice in the settings store. Two settings
 * hold it: an older-style yes or no, and the modifier that must be held. Saving a modifier writes
 * both, so that readers of either one agree. The refs belong to each caller of useSendOnEnter,
 * while the stored settings are what callers share.
 */
import { getCurrentInstance, onMounted, readonly, ref } from 'vue'
import { SETTINGS_KEYS } from './settings/settingKeys.ts'
import { useSettingsStore } from './settings/settingsStore.ts'

export const SEND_MODIFIERS = ['none', 'shift', 'alt', 'ctrl', 'meta'] as const
export type SendModifier = typeof SEND_MODIFIERS[number]

/**
 * Any stored text that is not in the list counts as "none".
 */
const toModifier = (text: string): SendModifier => SEND_MODIFIERS.find(modifier => modifier === text) ?? 'none'

type KeyPress = Pick<KeyboardEvent, 'key' | 'isComposing' | 'shiftKey' | 'altKey' | 'ctrlKey' | 'metaKey'>

/** Whether a key press in a composer sends the prompt; any other Enter is a new line. */
export function isSendKeyPress(event: KeyPress, modifier: SendModifier): boolean {
  if (event.key !== 'Enter' || event.isComposing)
    return false
  const held = { shift: event.shiftKey, alt: event.altKey, ctrl: event.ctrlKey, meta: event.metaKey }
  // "none" wants Enter with no modifier at all. A named modifier only has to be held itself: with
  // "shift", Ctrl+Shift+Enter sends too.
  return modifier === 'none' ? !Object.values(held).includes(true) : held[modifier]
}

/** How Enter sends a prompt: alone, or with a modifier. Composers agree through the settings. */
export function useSendOnEnter() {
  const settings = useSettingsStore()
  const sendOnEnter = ref(true)
  const sendModifier = ref<SendModifier>('none')
  let isLoaded = false

  async function getCurrentValue(): Promise<boolean> {
    const stored = await settings.findSetting(SETTINGS_KEYS.SEND_ON_ENTER, '1')
    return stored === '1' || stored === 'true'
  }

  async function loadSetting(): Promise<void> {
    if (isLoaded)
      return
    sendOnEnter.value = await getCurrentValue()
    isLoaded = true
  }

  async function saveSetting(isOn: boolean): Promise<void> {
    await settings.setSetting(SETTINGS_KEYS.SEND_ON_ENTER, isOn ? '1' : '0', false)
  }

  // A stored modifier wins. Without one the yes or no decides: "1" gives "none", "0" gives
  // "shift".
  async function getCurrentModifier(): Promise<SendModifier> {
    const stored = await settings.findSetting(SETTINGS_KEYS.SEND_MODIFIER, null)
    if (stored)
      return toModifier(stored)
    return await getCurrentValue() ? 'none' : 'shift'
  }

  async function saveModifier(modifier: SendModifier): Promise<void> {
    sendModifier.value = modifier
    await settings.setSetting(SETTINGS_KEYS.SEND_MODIFIER, modifier, false)
    await saveSetting(modifier === 'none')
  }

  async function loadModifier(): Promise<SendModifier> {
    const stored = await settings.findSetting(SETTINGS_KEYS.SEND_MODIFIER, null)
    const modifier = await getCurrentModifier()
    if (stored) {
      sendModifier.value = modifier
      await saveSetting(modifier === 'none')
    }
    else {
      // Nothing is stored yet, so the derived modifier is written down and the next load finds it.
      await saveModifier(modifier)
    }
    return modifier
  }

  async function toggle(): Promise<boolean> {
    // The ref starts as true whatever is stored, so it must be loaded before it is turned round.
    await loadSetting()
    sendOnEnter.value = !sendOnEnter.value
    await saveModifier(sendOnEnter.value ? 'none' : 'shift')
    return sendOnEnter.value
  }

  // Outside a component there is no mounting to wait for, and the caller has to load the setting.
  if (getCurrentInstance())
    onMounted(loadSetting)

  return {
    sendOnEnter: readonly(sendOnEnter),
    sendModifier: readonly(sendModifier),
    loadSetting,
    saveSetting,
    loadModifier,
    saveModifier,
    // Changes only this caller's ref and stores nothing, unlike saveModifier.
    setModifier: (modifier: SendModifier) => { sendModifier.value = modifier },
    toggle,
    getCurrentValue,
    getCurrentModifier,
  }
}
