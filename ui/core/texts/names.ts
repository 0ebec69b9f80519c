/** Of conversations, projects, workspaces and whatever else people name. */
export const MAX_NAME_LENGTH = 100
