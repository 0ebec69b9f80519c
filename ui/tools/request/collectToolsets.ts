/*
 * Turns the toolsets chosen for a chat into tools that the model can call. collectToolsets looks
 * up their servers, has them list their functions within a session, filters and names these, and
 * adds them to the context. The execute of each tool later calls its server in that same session
 * and records the call in a list shared by all tools of the request. Servers that cannot be used
 * are told to the user, and the request goes on without them; an abort is thrown on.
 */
import type { Tool } from 'ai'
import type { McpServerFailure } from '#shared/channels/tools.ts'
import type { MiddlewareContext, UsedTool } from '#ui/chat/request/requestContext.ts'
import type { ToolsetWithTools } from '#ui/data/tools/toolsets.ts'
import type { LinkedTool } from './linkedTools.ts'
import { dynamicTool, jsonSchema } from 'ai'
import { toToolResultOutput } from '#ui/chat/request/assistantParts.ts'
import { withTools } from '#ui/chat/request/requestSteps.ts'
import { setWaitingMessage } from '#ui/core/conversations/waitingMessages.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList } from '#ui/core/i18n/languageFormats.ts'
import { logDebug, logError } from '#ui/core/log/log.ts'
import { substituteEnvVars } from '#ui/data/environments/substituteEnvVars.ts'
import { fetchToolConfigs } from '#ui/data/tools/tools.ts'
import { fetchToolsetByIdsWithToolsToToolSets } from '#ui/data/tools/toolsets.ts'
import { fitToolInput } from '#ui/models/call/request/fitToolInput.ts'
import { listMcpTools, useMcpTool, withVariables } from '../servers/mcpCalls.ts'
import { linkedTools } from './linkedTools.ts'
import { endSessionOfRequest, sessionOfRequest } from './splitSessions.ts'
import { nameOfServer, tellMissingTools } from './tellMissingTools.ts'
import { toToolAnswer } from './toolAnswer.ts'
import { nameFunctions } from './toolNames.ts'
import { WRAPPING_PROPERTY, wrapToolInputSchema } from './wrapToolInputSchema.ts'

/** After this the reply names the servers that it waits for. */
const PATIENCE_MS = 3000

/** The servers of the chosen toolsets, as far as they can be started, and toolsets that have none. */
async function findLinkedTools(
  { extraContext: { toolsContext, combinedEnvVars } }: MiddlewareContext,
): Promise<{ linked: LinkedTool[], empty: ToolsetWithTools[] }> {
  // A failed read makes unwrap throw, which the catch in collectToolsets turns into a request
  // without these tools.
  const toolsets = (await fetchToolsetByIdsWithToolsToToolSets(toolsContext?.toolsetsInfo?.toolsetIds ?? [])).unwrap()
  const toolIds = toolsets.flatMap(({ toolsToToolsets }) => toolsToToolsets.map(({ toolId }) => toolId))
  const ownConfigs = (await fetchToolConfigs(toolIds)).unwrap()
  return {
    linked: linkedTools(toolsets, ownConfigs).map(linked => ({
      ...linked,
      serverConfig: withVariables(linked.serverConfig, text => substituteEnvVars(text, combinedEnvVars)),
    })),
    empty: toolsets.filter(({ toolsToToolsets }) => !toolsToToolsets.some(({ tool }) => tool)),
  }
}

/** Starts the servers of the chosen toolsets and offers their functions. Whatever fails there, the prompt goes out. */
export async function collectToolsets(context: MiddlewareContext): Promise<MiddlewareContext> {
  const { extraContext: { toolsContext, streamingNode, splitLanguageModelInfoMetadata }, signal } = context
  // Without toolsets there is nothing to start, so the session of the request is ended instead of
  // being looked up.
  if (!toolsContext?.toolsetsInfo?.toolsetIds.length) {
    endSessionOfRequest(context)
    return context
  }
  try {
    const { linked, empty } = await findLinkedTools(context)
    const ready = linked.filter(({ missingKeys }) => missingKeys.length === 0)
    // These are known before any server is started. An empty toolset has no server to name, so its
    // own name takes the place of the id.
    const failures: McpServerFailure[] = [
      ...empty.map(({ name }) => ({ toolId: name, message: t('toolbox.picker.emptyToolset') })),
      ...linked.filter(({ missingKeys }) => missingKeys.length > 0).map(({ wireId, missingKeys }) => ({
        toolId: wireId,
        message: t('toolbox.picker.missingValues', { names: formatList(missingKeys) }),
      })),
    ]
    if (ready.length === 0) {
      tellMissingTools(linked, failures)
      return context
    }
    setWaitingMessage(streamingNode.id, 'waitingMessage.startingTools')
    const serverConfigs = ready.map(({ serverConfig }) => serverConfig)
    const { id, keepsOthers } = sessionOfRequest(context)
    // The first listing waits only as long as PATIENCE_MS allows. Servers that are not ready by
    // then come back as failures marked isStarting, and the waiting message can name them.
    let listed = await listMcpTools(serverConfigs, id, signal, { keepsOthers, patience: PATIENCE_MS })
    const late = listed.isOk ? (listed.value.failures ?? []).filter(({ isStarting }) => isStarting) : []
    if (listed.isOk && late.length > 0) {
      setWaitingMessage(streamingNode.id, 'waitingMessage.awaitedTools', { names: formatList(late.map(({ toolId }) => nameOfServer(linked, toolId))) })
      // Lists again in the session that the first listing gave, this time without a limit to the
      // patience. The new answer replaces the first, so servers that have started meanwhile no
      // longer count as failures.
      listed = await listMcpTools(serverConfigs, listed.value.sessionId, signal, { keepsOthers })
    }
    // Has to come before the check for errors, or a request that the user stopped would report all
    // its servers as missing.
    signal.throwIfAborted()
    if (listed.isErr) {
      tellMissingTools(linked, [...failures, ...ready.map(({ wireId }) => ({ toolId: wireId, message: listed.error.message }))])
      return context
    }
    const { sessionId, servers } = listed.value
    const offers = servers.flatMap(({ toolId: wireId, tools: functions }) => {
      // Functions of a server that is not among the ready ones are dropped. An empty list of
      // allowed functions allows all of them; with ["read"], a server that offers "read" and
      // "write" keeps only "read".
      const source = ready.find(tool => tool.wireId === wireId)
      return source ? [{ wireId, source, functions: functions.filter(({ name }) => source.allowed.length === 0 || source.allowed.includes(name)) }] : []
    })
    // Servers that have none of the allowed functions: an update may have renamed them.
    const emptied = offers.filter(({ source, functions }) => source.allowed.length > 0 && functions.length === 0)
    tellMissingTools(linked, [
      ...failures,
      ...listed.value.failures ?? [],
      ...emptied.map(({ wireId }) => ({ toolId: wireId, message: t('toolbox.picker.noFeatures') })),
    ])

    const featuresUsed: UsedTool[] = []
    context.report({ tools: { sessionId, featuresUsed } })
    const tools: Record<string, Tool> = {}
    // The wireIds of servers whose last call failed. All tools of the request share it, so a
    // failure in one function makes the next call to that server list its functions first.
    const failed = new Set<string>()
    for (const { name, description, wireId, source, offered } of nameFunctions(offers, Object.keys(toolsContext.tools ?? {}))) {
      // Whether the schema is wrapped can depend on the model. The tool keeps the answer in
      // wrapped, to know in execute where the arguments are.
      const { inputSchema, wrapped } = wrapToolInputSchema(offered, splitLanguageModelInfoMetadata.modelInfo?.id)
      tools[name] = dynamicTool({
        description,
        inputSchema: jsonSchema(inputSchema as never),
        execute: async (input, { abortSignal }) => {
          const used: UsedTool = { name, toolId: source.tool.toolId, toolsetId: source.toolset.id, toolsetName: source.toolset.name, callTimestamp: Date.now() }
          // Added before the call is made, so that a call that fails or is stopped is on record,
          // too. The output is set on this same object later.
          featuresUsed.push(used)
          // Models repeat earlier calls of the chat, which another one may have made without the wrapping.
          const given = wrapped ? (input as Record<string, unknown>)[WRAPPING_PROPERTY] ?? input : input
          // The arguments are fitted to the schema that the server gave, not to the wrapped one
          // that the model saw.
          const args = fitToolInput(given, offered.inputSchema, offered.annotations?.readOnlyHint) as Record<string, unknown>
          const call = { toolId: wireId, functionName: offered.name, sessionId, args, toolConfig: source.serverConfig }
          // Uses the signal of the single call, since tools run after collectToolsets has
          // returned.
          const listAgain = () => listMcpTools(serverConfigs, sessionId, abortSignal, { keepsOthers: true })
          // The server may have died in the call before; listing starts it anew.
          if (failed.delete(wireId))
            await listAgain()
          // The call also gets listAgain, so that it can have the functions listed anew in the
          // same session.
          const answer = await useMcpTool(call, abortSignal, listAgain)
          if (answer.isErr)
            failed.add(wireId)
          // A call that was stopped has no answer.
          if (answer.isOk || !abortSignal?.aborted)
            used.output = answer.isOk ? toToolAnswer(answer.value) : { type: 'error-text', value: answer.error.message }
          // For a failed call unwrap throws, so the model's SDK sees an error rather than an
          // output.
          return answer.isOk ? used.output : answer.unwrap()
        },
        toModelOutput: ({ output }) => toToolResultOutput(output),
      })
    }
    logDebug('middlewareToolsetsCollector', Object.keys(tools))
    return withTools(context, tools)
  }
  catch (error) {
    // An abort must end the request. Any other error is logged, and the prompt goes out with the
    // context as it came.
    signal.throwIfAborted()
    logError('middlewareToolsetsCollector: the toolsets could not be read', error)
    return context
  }
}
