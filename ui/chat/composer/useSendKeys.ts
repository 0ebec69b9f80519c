/*
 * Offers the send modifier as a writable value: reading follows the shared setting, while writing
 * saves it and announces it on a bus to which each user of this function listens.
 */
import type { SendModifier } from '#ui/core/typing/sendModifiers.ts'
import { useEventBus } from '@vueuse/core'
import { computed } from 'vue'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { useSendOnEnter } from '#ui/kit/inputs/sendOnEnter.ts'

/** Which keys send a prompt. All composers agree, whichever of them changes it. */
export function useSendKeys(splitId: string) {
  const { sendModifier, loadModifier, saveModifier, setModifier } = useSendOnEnter()
  const bus = useEventBus(BUS_MESSAGES.SYNC_SEND_TO_ENTER)
  void loadModifier()
  bus.on(({ modifier }) => setModifier(modifier))

  return computed({
    get: () => sendModifier.value,
    set(modifier: SendModifier) {
      void saveModifier(modifier)
      // The listener above gets this message too, so the writer is updated the same way as the
      // others.
      bus.emit({ isEnabled: modifier === 'none', modifier, originId: splitId, originatorOnly: false })
    },
  })
}
