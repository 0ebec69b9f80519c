import type { SearchField } from '../composer/searchFields.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { credentialFields } from '../composer/searchFields.ts'

interface CredentialProvider {
  id: string
  name: string
  /** Shown in the list. */
  description: string
  /** In the provider's drawer. */
  instructions: string
  fields: SearchField[]
}

/** The search services that need something from the user before they answer, as the settings list them. */
export function credentialProviders(): CredentialProvider[] {
  return ['jina', 'brave-api', 'tavily', 'exa', 'searXng', 'ollama']
    .filter(id => isRunningAsApp || id !== 'brave-api')
    .map((id) => {
      const text = (name: string) => t(`rtd.providers.${id}.${name}`)
      return { id, name: text('name'), description: text('description'), instructions: text('instructions'), fields: credentialFields(id) }
    })
}
