import type { Component } from 'vue'
import { defineAsyncComponent } from 'vue'

export interface ActionBarAddOn {
  id: string
  /** Gets the split's id as `parentRefId`. */
  component: Component
  group: 'model' | 'data' | 'tools'
  /** The well in which it lies until the user moves it. */
  defaultVisible: boolean
}

const load = (loader: () => Promise<{ default: Component }>) => defineAsyncComponent(loader)

/** The order in which add-ons lie in their wells at first, also of those that no room has brought yet. */
const ORDER = ['model-selector', 'prompt-library', 'system-prompt', 'rtd', 'knowledge-stacks', 'attachment', 'toolsets', 'persona', 'turnstiles', 'sticky-prompt']

const addOns: ActionBarAddOn[] = [
  { id: 'model-selector', group: 'model', defaultVisible: true, component: load(() => import('./ModelAddOn.vue')) },
  { id: 'system-prompt', group: 'model', defaultVisible: false, component: load(() => import('./SystemPromptAddOn.vue')) },
  { id: 'sticky-prompt', group: 'model', defaultVisible: false, component: load(() => import('./StickyPromptMenu.vue')) },
]

/** Brings an add-on into every split's action bar. */
export function registerActionBarAddOn(addOn: ActionBarAddOn): void {
  addOns.push(addOn)
  addOns.sort((a, b) => ORDER.indexOf(a.id) - ORDER.indexOf(b.id))
}

export const allActionBarAddOns = (): readonly ActionBarAddOn[] => addOns
