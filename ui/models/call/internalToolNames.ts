/** Begins the name of every tool that the program itself gives to models. */
const INTERNAL_TOOL_PREFIX = '__VORN_'

export const RTD_SEARCH_TOOL_ID = `${INTERNAL_TOOL_PREFIX}web_search`

/** Followed by the live context's own name. */
export const LIVE_CONTEXT_TOOL_PREFIX = `${INTERNAL_TOOL_PREFIX}live_context_`

export const KNOWLEDGE_STACK_TOOL_PREFIX = `${INTERNAL_TOOL_PREFIX}knowledge_stacks_`

/** Models know it by this name, which has no prefix. */
export const USER_PERSONA_MEMORY_TOOL = 'get_user_persona_memory'

/** The program's own tools leave no tool call in the reply; those of MCP servers do. */
export const isVornInternalToolName = (toolName: string) => toolName.startsWith(INTERNAL_TOOL_PREFIX) || toolName === USER_PERSONA_MEMORY_TOOL
