/** Of conversations, projects and workspaces that people name. */
export const MAX_NAME_LENGTH = 100
