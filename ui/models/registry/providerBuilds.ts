import type { EnvironmentVariable } from '#ui/data/environments/environmentConfig.ts'
import type { LanguageModelProvider } from '../providers/languageModelProvider.ts'
import type { ProviderRecord } from '../records/providerRecord.ts'
import { computed, ref, shallowRef } from 'vue'
import { logWarn } from '#ui/core/log/log.ts'
import { isSilent } from '../discovery/lastLists.ts'
import { buildLanguageModelProvider } from '../providers/buildLanguageModelProvider.ts'
import { placeholderProvider } from './placeholderProvider.ts'

/** Custom logos by provider record and model. */
export type ModelLogos = Record<string, Record<string, string>>

interface BuildInputs {
  records: ProviderRecord[]
  modelLogos: ModelLogos
  envVars: EnvironmentVariable[]
  /** Changes whenever the user's variables do; some of them change by themselves with the time. */
  environment: unknown
}

interface Build { made: string, access: string, provider: LanguageModelProvider }

/** All that decides where a record's requests go, and with which key. */
function accessOf({ credentials, extras }: ProviderRecord, environment: unknown): string {
  const written = JSON.stringify([credentials, extras])
  return written.includes('{VORN_') ? written + JSON.stringify(environment) : written
}

/** Keeps a callable provider for each record. A server that does not answer holds up no other. */
export function createProviderBuilds() {
  const builds = new Map<string, Build>()
  const providers = shallowRef<LanguageModelProvider[]>([])
  const running = ref(0)
  let turns = 0
  /** First builds that are still running, by record. */
  let awaited = new Map<string, Promise<void>>()
  /** Builds of records whose address or key has changed. Until they end, the old provider is still in use. */
  let moving = new Map<string, Promise<void>>()

  async function build(record: ProviderRecord, logos: Record<string, string> | undefined, envVars: EnvironmentVariable[]): Promise<LanguageModelProvider> {
    const built = await buildLanguageModelProvider(record, envVars, { modelLogos: logos })
    if (built.isErr)
      logWarn('Provider "%s" cannot be used', record.name, built.error)
    return built.unwrap(provider => provider, reason => placeholderProvider(record, reason, logos))
  }

  function rebuild({ records, modelLogos, envVars, environment }: BuildInputs): void {
    const turn = ++turns
    const publish = () => providers.value = records.flatMap(({ id }) => builds.get(id)?.provider ?? [])
    awaited = new Map()
    moving = new Map()
    for (const id of builds.keys()) {
      if (!records.some(record => record.id === id))
        builds.delete(id)
    }
    publish()
    for (const record of records) {
      const logos = modelLogos[record.id]
      const made = JSON.stringify([record, logos, environment])
      const access = accessOf(record, environment)
      const known = builds.get(record.id)
      const isRenewal = known?.made === made && !isSilent(record.id)
      running.value++
      const building = build(record, logos, envVars).then((provider) => {
        running.value--
        if (turn !== turns)
          return
        builds.set(record.id, { made, access, provider })
        publish()
      })
      // Nobody waits for a mere renewal: the old provider works meanwhile.
      if (!isRenewal)
        awaited.set(record.id, building)
      if (known && known.access !== access)
        moving.set(record.id, building)
    }
  }

  return {
    providers,
    isBuilding: computed(() => running.value > 0),
    rebuild,
    /** Makes the next build count as the first, so that callers wait for what the servers list now. */
    expire: () => builds.forEach(build => build.made = ''),
    /** Ends when the record has a provider that fits it; without an id, when every record has. */
    async whenReady(recordId?: string): Promise<void> {
      for (let seen; seen !== awaited;) {
        seen = awaited
        await (recordId ? seen.get(recordId) : Promise.all(seen.values()))
      }
    },
    /** Ends when the record's provider has the address and the key that it should have now. */
    async whenMoved(recordId: string): Promise<void> {
      for (let seen; seen !== moving;) {
        seen = moving
        await seen.get(recordId)
      }
    },
  }
}
