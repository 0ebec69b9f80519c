import type { McpServerConfig } from '#shared/tools/mcpServerConfig.ts'
import type { LiveContextPayload } from '#ui/data/schema/schema.ts'
import { beginningOf } from '#ui/core/beginningOf.ts'
import { describeUseByModel, namesOfVariables } from '#ui/core/environments/foreignVariables.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList } from '#ui/core/i18n/languageFormats.ts'
import { isHttpTool } from '../../servers/serverConfig.ts'

const NAME_LENGTH = 80
/** Others have written it: several lines could look like sentences of ours. */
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

export function describeUseByTool({ toolId, name, config, parameters }: { toolId: string, name?: string, config: McpServerConfig, parameters?: unknown }): string[] {
  return describeUse(name || toolId, [config, parameters], isHttpTool(config) ? hostOf(config.url!) : [config.command, ...config.args ?? []].join(' '))
}

/** By the parameters that it brings for its tools. */
export function describeUseByToolset({ name, tools }: { name: string, tools: { toolId: string, config?: unknown }[] }): string[] {
  return tools.flatMap(({ toolId, config }) => describeUse(name, config, toolId))
}

export function describeUseByLiveContext({ name, prompt, payload: { processingFunction, ...request } }: { name: string, prompt?: string | null, payload: LiveContextPayload }): string[] {
  return describeUse(name, request, hostOf(request.url), [prompt, processingFunction])
}
