import type { PageRoute } from '#ui/core/page/routes.ts'
import { settingsSections } from './settingsSections.ts'

export function settingsPages(): PageRoute[] {
  const page = () => import('./SettingsPage.vue')
  const keys = settingsSections().map(({ key }) => key).join('|')
  return [
    { path: `/settings/:section(${keys})/:rest(.*)*`, page, layout: 'panel' },
    { path: '/settings/:section/:rest(.*)*', page, layout: 'panel', meta: { isFallback: true } },
    { path: '/settings', page, layout: 'panel', beforeEnter: () => '/settings/general' },
  ]
}
