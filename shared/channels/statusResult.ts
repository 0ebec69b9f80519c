/**
 * What most services answer, and what their progress and completion events carry.
 * `status` follows HTTP: 200, 400, 401, 403, 404, 409 conflict, 429, 499 cancelled, 500, 502.
 */
export interface IpcStatusResult<T = unknown> {
  status: number
  message?: string
  data?: T
}

/** What the shell's own switches answer. */
export interface SuccessRecord {
  success: boolean
  error?: string
}
