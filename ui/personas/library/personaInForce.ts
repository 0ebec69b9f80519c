import type { PersonaRow } from '#ui/data/schema/schema.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { resolvePersonaVersion } from '#ui/data/personas/personaVersions.ts'
import { usePersonasStore } from './personasStore.ts'

/** A persona that changes gets a new row in the store, so what was found for a row holds as long as the row. */
const resolved = new WeakMap<PersonaRow, Promise<PersonaRow>>()

/** The persona as it answers: in its version in force. A prompt asks for it several times before it goes out. */
export function inForce(persona: PersonaRow): Promise<PersonaRow> {
  const found = resolved.get(persona) ?? resolvePersonaVersion(persona).then(result => result.unwrap(known => known, (error) => {
    logError('Failed to resolve persona version', error)
    resolved.delete(persona)
    return persona
  }))
  resolved.set(persona, found)
  return found
}

/** Throws when the personas cannot be read: nobody else is to answer in its place. */
export async function findPersonaInForce(id: string): Promise<PersonaRow | undefined> {
  const store = usePersonasStore()
  if (!await store.loadPersonas())
    throw new Error(t('persona.loadError'))
  const persona = store.personas.find(known => known.id === id)
  return persona && inForce(persona)
}
