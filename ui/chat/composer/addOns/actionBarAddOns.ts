import type { Component } from 'vue'
import { defineAsyncComponent } from 'vue'

export interface ActionBarAddOn {
  id: string
  /** Gets the split's id as `parentRefId`. */
  component: Component
  group: 'model' | 'data' | 'tools'
  /** The well in which it lies until the user moves it. */
  defaultVisible: boolean
  /** Its entry in the menu that stands for the wells where there is no room for them. */
  compact?: {
    /** Key of a text. */
    label: string
    icon: string
    /** Exists while it is open: gets `splitId` and `v-model:visible`. What opens beside something finds the menu by `compactMenuId`. */
    picker: Component
  }
}

export const compactMenuId = (splitId: string) => `actionBarCompact-${splitId}`

const load = (loader: () => Promise<{ default: Component }>) => defineAsyncComponent(loader)

/** The order in which add-ons lie in their wells at first, also of those that no room has brought yet. */
const ORDER = ['model-selector', 'prompt-library', 'system-prompt', 'rtd', 'knowledge-stacks', 'attachment', 'toolsets', 'persona', 'turnstiles', 'sticky-prompt']

const addOns: ActionBarAddOn[] = [
  { id: 'model-selector', group: 'model', defaultVisible: true, component: load(() => import('./ModelAddOn.vue')) },
  { id: 'system-prompt', group: 'model', defaultVisible: false, component: load(() => import('./SystemPromptAddOn.vue')), compact: { label: 'systemPrompt', icon: 'tabler:robot-face', picker: load(() => import('#ui/chat/messages/systemPrompt/SystemPromptDrawer.vue')) } },
  { id: 'sticky-prompt', group: 'model', defaultVisible: false, component: load(() => import('./StickyPromptMenu.vue')), compact: { label: 'stickyPrompt.title', icon: 'tabler:pin', picker: load(() => import('./StickyPromptDialog.vue')) } },
]

/** Brings an add-on into every split's action bar. */
export function registerActionBarAddOn(addOn: ActionBarAddOn): void {
  addOns.push(addOn)
  addOns.sort((a, b) => ORDER.indexOf(a.id) - ORDER.indexOf(b.id))
}

export const allActionBarAddOns = (): readonly ActionBarAddOn[] => addOns
