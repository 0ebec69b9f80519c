import type { Component } from 'vue'
import type { Lazy } from '../room.ts'
import { defineAsyncComponent } from 'vue'

const components = new WeakMap<Lazy<Component>, Component>()

/** For `<component :is>`: what a room's record imports late. The same import always gives the same component, so nothing is drawn anew. */
export function lateComponent(load: Lazy<Component>): Component {
  if (!components.has(load))
    components.set(load, defineAsyncComponent(load as () => Promise<Component>))
  return components.get(load)!
}
