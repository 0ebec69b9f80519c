import { z } from 'zod'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { Result } from '#ui/core/result.ts'
import { downloadTextAsFile } from '#ui/core/system/downloads.ts'
import { fetchSettingRow } from '../settings/secretSettingRows.ts'
import { SETTINGS_KEYS } from '../settings/settingKeys.ts'
import { saveSettingValueByKey } from '../settings/settingRows.ts'

/** Its variables apply under every active environment; it cannot be deleted. */
export const BASE_VORN_ENVIRONMENT_ID = '__VORN__BASE__ENVIRONMENT__'

const environmentConfig = z.object({
  environments: z.array(z.object({
    id: z.string(),
    name: z.string(),
    variables: z.array(z.object({ key: z.string(), value: z.string() })),
  })),
  activeId: z.string().optional(),
})

export type EnvironmentConfig = z.infer<typeof environmentConfig>
export type Environment = EnvironmentConfig['environments'][number]
export type EnvironmentVariable = Environment['variables'][number]

const BASE_NAME = 'Base'

/** What an environment is called on the screen: the built-in one has a name in each language, until the user gives it another. */
export function environmentName({ id, name }: Pick<Environment, 'id' | 'name'>): string {
  return id === BASE_VORN_ENVIRONMENT_ID && name === BASE_NAME ? t('environment.base') : name
}

export function defaultEnvironmentConfig(): EnvironmentConfig {
  return {
    environments: [{ id: BASE_VORN_ENVIRONMENT_ID, name: BASE_NAME, variables: [] }],
    activeId: BASE_VORN_ENVIRONMENT_ID,
  }
}

export function loadEnvironmentConfig(): Promise<Result<EnvironmentConfig>> {
  return Result.from(async () => {
    const row = await fetchSettingRow(SETTINGS_KEYS.ENVIRONMENTS)
    // Answering the default here would let the next change replace what cannot be read now.
    if (row && row.value === null)
      throw new Error(t('settings.workspaceLock.lockedEnvironments'))
    return environmentConfig.safeParse(tryParseJson(row?.value)).data ?? defaultEnvironmentConfig()
  })
}

export function saveEnvironmentConfig(config: EnvironmentConfig): Promise<Result<unknown>> {
  return saveSettingValueByKey(SETTINGS_KEYS.ENVIRONMENTS, JSON.stringify(config))
}

/** A copy with a name of its own. */
export async function copyEnvironment(config: EnvironmentConfig, id: string): Promise<Result<Environment>> {
  const source = config.environments.find(environment => environment.id === id)
  if (!source)
    return Result.err(new Error('Environment not found'))
  const names = new Set(config.environments.map(({ name }) => name))
  const copyName = t('promptsLibrary.copyName', { name: source.name })
  let name = copyName
  for (let number = 2; names.has(name); number++)
    name = `${copyName} ${number}`
  const copy = { id: generateId(), name, variables: source.variables.map(variable => ({ ...variable })) }
  const saved = await saveEnvironmentConfig({ ...config, environments: [...config.environments, copy] })
  return saved.map(() => copy)
}

export async function replaceEnvironmentsFromFile(file: Blob): Promise<Result<EnvironmentConfig>> {
  const parsed = environmentConfig.safeParse(tryParseJson(await file.text()))
  if (!parsed.success)
    return Result.err(new Error(t('environment.restore.noEnvironments')))
  const { environments, activeId } = parsed.data
  const hasBase = environments.some(({ id }) => id === BASE_VORN_ENVIRONMENT_ID)
  // A missing active environment would leave the base variables out, too.
  const isActiveThere = activeId === undefined || environments.some(({ id }) => id === activeId)
  const config = {
    activeId: isActiveThere ? activeId : BASE_VORN_ENVIRONMENT_ID,
    environments: hasBase ? environments : [...defaultEnvironmentConfig().environments, ...environments],
  }
  const saved = await saveEnvironmentConfig(config)
  return saved.map(() => config)
}

/** Offers all environments as a file that `replaceEnvironmentsFromFile` reads. */
export async function exportEnvironments(): Promise<void> {
  const config = (await loadEnvironmentConfig()).unwrap()
  downloadTextAsFile('json', JSON.stringify(config, null, 2), 'application/json', 'vorn-environments')
}
