import type { Component } from 'vue'
import type { DroppedItems } from '#ui/core/conversations/conversationKinds.ts'
import type { Lazy } from '#ui/core/room.ts'
import { additions } from '#ui/core/room.ts'

/** A control in every split's composer. All its components get `splitId`. */
export interface ComposerAddOn {
  /** The settings keep the add-on's place by this id. */
  id: string
  /** Its place until the user moves it; small numbers come first. */
  order: number
  group: 'model' | 'data' | 'tools'
  /** Whether it lies in the visible well until the user moves it. */
  defaultVisible: boolean
  /** Opens the picker or the dialog by `toggleAddOn`. */
  button: Lazy<Component>
  /** Stands for the button in the menu of a narrow composer: message key and icon. Without an entry the button stays. */
  menuEntry?: { label: string, icon: string }
  /** Message key of its name in the settings, where no menu entry gives one. */
  title?: string
  /** Shown in a popover beside the button, or beside what hides it. Also gets `tab`; its event `close` closes it. */
  picker?: Lazy<Component>
  /** Instead of a picker: something with a window of its own, over the split or the page. Gets `v-model:visible`. */
  dialog?: Lazy<Component>
  /** Stands in the bar while the button is hidden: for what must stay in sight. */
  status?: Lazy<Component>
}

/** Something above the text of every composer. It gets `splitId`, is always there, and shows itself when it has something to show. */
export interface ComposerStrip {
  /** "above": a line of its own between messages and composer. "inside": with the text, for what is sent with it. */
  place: 'above' | 'inside'
  /** Small numbers come first. */
  order: number
  component: Lazy<Component>
}

declare module '#ui/core/room.ts' {
  interface Room {
    composer?: ComposerAddOn[]
    composerStrips?: ComposerStrip[]
  }
  interface Answers {
    /** Attaches files that were pasted into the composer of a split. */
    handlePaste: (splitId: string, files: File[]) => unknown
    /** Attaches what was dropped on a split. */
    handleDrop: (splitId: string, dropped: DroppedItems) => unknown
  }
}

export const composerAddOns = (): ComposerAddOn[] => additions('composer').sort((a, b) => a.order - b.order)

export function composerStripsAt(place: ComposerStrip['place']): ComposerStrip[] {
  return additions('composerStrips').filter(strip => strip.place === place).sort((a, b) => a.order - b.order)
}
