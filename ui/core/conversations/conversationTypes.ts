/** The `type` of a conversation's row; a plain chat has none. Stored with users' data. */
export const CONVERSATION_TEXT_TYPE_AGENT_MODE = 'agentMode'
export const CONVERSATION_TEXT_TYPE_CREW = 'crew'
export const CONVERSATION_TEXT_TYPE_FORGE_CANVAS = 'forgeCanvas'
export const CONVERSATION_TEXT_TYPE_IMAGE_STUDIO = 'imageStudio'
export const CONVERSATION_TEXT_TYPE_PERSONA = 'persona'
export const CONVERSATION_TEXT_TYPE_VAPOR = 'vapor'
