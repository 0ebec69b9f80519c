/*
 * Builds the settings routes: the sections of this build, redirects for moved ones, a fallback for
 * other names, and the bare address, which leads to the general section.
 */
import type { PageRoute } from '#ui/core/page/routes.ts'
import { settingsSections } from './settingsSections.ts'

/** Sections that have moved to studios of their own; old links still name them. */
const MOVED = { 'default-prompts': '/prompt-studio/default-prompts', 'toolbox': '/toolbox' }

export function settingsPages(): PageRoute[] {
  const page = () => import('./SettingsPage.vue')
  // Read at the time of the call, so sections must be registered before it. The keys become
  // alternatives in the path, such as "general|appearance"; a section that this build lacks ends
  // at the fallback.
  const keys = settingsSections().map(({ key }) => key).join('|')
  return [
    { path: `/settings/:section(${keys})/:rest(.*)*`, page, layout: 'panel' },
    ...Object.entries(MOVED).map(([section, studio]) => ({ path: `/settings/${section}/:rest(.*)*`, page, beforeEnter: () => studio })),
    { path: '/settings/:section/:rest(.*)*', page, layout: 'panel', meta: { isFallback: true } },
    { path: '/settings', page, layout: 'panel', beforeEnter: () => '/settings/general' },
  ]
}
