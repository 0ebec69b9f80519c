import type { PersonaRow } from '#ui/data/schema/schema.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { resolvePersonaVersion } from '#ui/data/personas/personaVersions.ts'
import { usePersonasStore } from './personasStore.ts'

/** The persona as it answers: in its version in force. */
export async function inForce<T extends PersonaRow>(persona: T): Promise<T> {
  return (await resolvePersonaVersion(persona)).unwrap(resolved => resolved, (error) => {
    logError('Failed to resolve persona version', error)
    return persona
  })
}

/** Throws when the personas cannot be read: nobody else is to answer in its place. */
export async function findPersonaInForce(id: string): Promise<PersonaRow | undefined> {
  const store = usePersonasStore()
  if (!await store.loadPersonas())
    throw new Error(t('persona.loadError'))
  const persona = store.personas.find(known => known.id === id)
  return persona && inForce(persona)
}
