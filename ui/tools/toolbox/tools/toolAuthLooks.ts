import type { ToolOAuthState } from '../../servers/toolLogins.ts'

/** `label`: a text of `toolbox.auth`. */
export const toolAuthLooks: Record<ToolOAuthState, { label: string, icon: string, class: string }> = {
  authorized: { label: 'authorized', icon: 'tabler:shield-check', class: 'text-success' },
  in_flight: { label: 'waiting', icon: 'tabler:shield-half', class: 'text-warning motion-safe:animate-pulse' },
  incomplete: { label: 'incomplete', icon: 'tabler:shield-exclamation', class: 'text-warning' },
  unauthorized: { label: 'unauthorized', icon: 'tabler:shield-x', class: 'text-error' },
}
