import type { Component } from 'vue'
import type { Router, RouteRecordRaw } from 'vue-router'

/** The frames around a page; the shell draws them. */
export type LayoutName = 'default' | 'shell' | 'panel' | 'single' | 'guest' | 'onboard'

export interface PageRoute {
  path: string
  name?: string
  /** Loaded when the page is first opened. */
  page: () => Promise<Component | { default: Component }>
  layout?: LayoutName
  /** Runs before the page is entered; an answered location is where to go instead. */
  beforeEnter?: RouteRecordRaw['beforeEnter']
  meta?: RouteRecordRaw['meta']
}

declare module 'vue-router' {
  interface RouteMeta {
    layout?: LayoutName
    /** Stands in for pages that this build lacks. */
    isFallback?: boolean
  }
}

/** The pages of all rooms as the router takes them. */
export function routesOf(pages: PageRoute[]): RouteRecordRaw[] {
  return pages.map(({ page, layout = 'default', meta, ...route }) => ({ ...route, component: page, meta: { ...meta, layout } }) as RouteRecordRaw)
}

/** Whether an address leads to a page of its own. */
export function hasPage(router: Router, path: string): boolean {
  const { matched, meta } = router.resolve(path)
  return matched.length > 0 && !meta.isFallback
}
