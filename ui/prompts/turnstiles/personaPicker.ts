import type { Component, Ref } from 'vue'
import type { Lazy } from '#ui/core/room.ts'
import type { PersonaRow } from '#ui/data/schema/schema.ts'
import { createSharedComposable } from '@vueuse/core'
import { shallowRef } from 'vue'
import { listPersonas } from '#ui/data/personas/personas.ts'

declare module '#ui/core/room.ts' {
  interface Answers {
    /** Picks one of the personas: gets `chosenId`, and tells `choose` with the persona and `close`. */
    personaPicker: Lazy<Component>
  }
}

/** All personas, read anew whenever a first component needs them. */
export const useStoredPersonas = createSharedComposable((): Ref<PersonaRow[]> => {
  const personas = shallowRef<PersonaRow[]>([])
  void listPersonas().then(listed => listed.unwrap(rows => (personas.value = rows), () => {}))
  return personas
})
