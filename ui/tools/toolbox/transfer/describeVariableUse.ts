import type { McpServerConfig } from '#shared/tools/mcpServerConfig.ts'
import type { LiveContextPayload } from '#ui/data/schema/schema.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList } from '#ui/core/i18n/languageFormats.ts'
import { beginningOf } from '#ui/core/texts/beginningOf.ts'
import { describeUseByModel, namesOfVariables } from '#ui/data/environments/foreignVariables.ts'
import { isHttpTool } from '../../servers/serverConfig.ts'

const NAME_LENGTH = 80
/** Others have written the text: in several lines it could look like sentences of ours. */
const inOneLine = (text: string) => text.replaceAll(/\s+/g, ' ')
const hostOf = (url: string) => URL.parse(url)?.host || url

/** What an imported item would do with the user's variables, a sentence for each receiver. Nothing when it names none. */
function describeUse(item: string, sent: unknown, target: string, told?: unknown): string[] {
  const name = beginningOf(inOneLine(item), NAME_LENGTH)
  const [toServer, toModel] = [namesOfVariables(sent), namesOfVariables(told)]
  return [
    ...toServer.length > 0 ? [t('environment.foreign.useByServer', { name, variables: formatList(toServer), target: inOneLine(target) })] : [],
    ...toModel.length > 0 ? [describeUseByModel({ name }, toModel)] : [],
  ]
}

/** "folder=/home/me" for each text in a value, at any depth. */
function listValues(value: unknown, name = ''): string[] {
  if (typeof value === 'object' && value !== null)
    return Object.entries(value).flatMap(([key, inner]) => listValues(inner, key))
  return value === undefined || value === null || value === '' ? [] : [`${name}=${value}`]
}

interface DescribedTool { toolId: string, name?: string, config: McpServerConfig, parameters?: unknown }

/** A program that an imported tool starts, with all that the file hands to it: by its name alone, `node` looks harmless. */
export function describeProgram({ toolId, name, config: { command, args = [], env }, parameters }: DescribedTool, ofToolsets: unknown[] = []): string {
  const label = beginningOf(inOneLine(name || toolId), NAME_LENGTH)
  return t('labelled', { label, value: inOneLine([command, ...args, ...listValues([env, parameters, ofToolsets])].join(' ')) })
}

export function describeUseByTool({ toolId, name, config, parameters }: DescribedTool): string[] {
  return describeUse(name || toolId, [config, parameters], isHttpTool(config) ? hostOf(config.url!) : [config.command, ...config.args ?? []].join(' '))
}

/** Looks at the parameters that the toolset brings for its tools. */
export function describeUseByToolset({ name, tools }: { name: string, tools: { toolId: string, config?: unknown }[] }): string[] {
  return tools.flatMap(({ toolId, config }) => describeUse(name, config, toolId))
}

export function describeUseByLiveContext(
  { name, prompt, payload: { processingFunction, ...request } }: { name: string, prompt?: string | null, payload: LiveContextPayload },
): string[] {
  return describeUse(name, request, hostOf(request.url), [prompt, processingFunction])
}
