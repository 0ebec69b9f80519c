import type { SendModifier } from '#ui/core/typing/sendModifiers.ts'
import { readonly, ref } from 'vue'
import { SEND_MODIFIERS } from '#ui/core/typing/sendModifiers.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'

const toModifier = (text: string): SendModifier => SEND_MODIFIERS.find(modifier => modifier === text) ?? 'none'

type KeyPress = Pick<KeyboardEvent, 'key' | 'isComposing' | 'shiftKey' | 'altKey' | 'ctrlKey' | 'metaKey'>

/** Whether a key press in a composer sends the prompt; any other Enter is a new line. */
export function isSendKeyPress(event: KeyPress, modifier: SendModifier): boolean {
  if (event.key !== 'Enter' || event.isComposing)
    return false
  const held = { shift: event.shiftKey, alt: event.altKey, ctrl: event.ctrlKey, meta: event.metaKey }
  return modifier === 'none' ? !Object.values(held).includes(true) : held[modifier]
}

/** How Enter sends a prompt: alone, or with a modifier. Composers agree through the settings. */
export function useSendOnEnter() {
  const settings = useSettingsStore()
  // Known at once: the first Enter may come before the setting is read again.
  const sendModifier = ref(toModifier(settings.sendModifier))

  /** Saves the choice for older versions, too, which know no modifiers. */
  async function saveForOlder(modifier: SendModifier): Promise<void> {
    await settings.setSetting(SETTINGS_KEYS.SEND_ON_ENTER, modifier === 'none' ? '1' : '0', false)
  }

  async function saveModifier(modifier: SendModifier): Promise<void> {
    sendModifier.value = modifier
    await settings.setSetting(SETTINGS_KEYS.SEND_MODIFIER, modifier)
    await saveForOlder(modifier)
  }

  async function loadModifier(): Promise<SendModifier> {
    const stored = await settings.findSetting(SETTINGS_KEYS.SEND_MODIFIER, null)
    if (stored) {
      sendModifier.value = toModifier(stored)
      await saveForOlder(sendModifier.value)
    }
    else {
      const isOn = ['1', 'true'].includes(await settings.findSetting(SETTINGS_KEYS.SEND_ON_ENTER, '1') ?? '')
      await saveModifier(isOn ? 'none' : 'shift')
    }
    return sendModifier.value
  }

  return {
    sendModifier: readonly(sendModifier),
    loadModifier,
    saveModifier,
    setModifier: (modifier: SendModifier) => { sendModifier.value = modifier },
  }
}
