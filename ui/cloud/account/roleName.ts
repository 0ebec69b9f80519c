import { t } from '#ui/core/i18n/i18n.ts'

/** Organizations may have roles of their own. */
export function roleName(role: string): string {
  const names: Record<string, string> = { owner: t('cloud.account.role.owner'), admin: t('cloud.account.role.admin'), member: t('cloud.account.role.member') }
  return names[role.toLowerCase()] ?? role
}
