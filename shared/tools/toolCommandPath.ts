/** Where the user says a runtime lives: its folder, or the command itself. */
export interface ToolCommandPath { command: string, path: string }
