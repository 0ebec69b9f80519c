/*
 * Registers the panel routes of the settings page, which loads through a dynamic import. The bare
 * address is sent on to the general section.
 */
import { registerRoutes } from '#ui/core/routes.ts'
import { settingsSections } from './settingsSections.ts'

export function registerSettings(): void {
  const page = () => import('./SettingsPage.vue')
  const keys = settingsSections.map(({ key }) => key).join('|')
  registerRoutes([
    { path: `/settings/:section(${keys})/:rest(.*)*`, page, layout: 'panel' },
    { path: '/settings/:section/:rest(.*)*', page, layout: 'panel', meta: { isFallback: true } },
    { path: '/settings', page, layout: 'panel', beforeEnter: () => '/settings/general' },
  ])
}
