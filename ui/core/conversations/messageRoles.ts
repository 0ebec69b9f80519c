export const USER_ROLE = 'user'
export const ASSISTANT_ROLE = 'assistant'
export const SYSTEM_ROLE = 'system'

/** Begins the id of a split's root node, which is no stored message; the split's id follows. */
export const ROOT_NODE_PREFIX = '__VORN__ROOT__'
