import type { Component } from 'vue'
import ProvidersSettings from '#ui/models/providerList/ProvidersSettings.vue'
import ModelSquadSettings from '#ui/models/squadSettings/ModelSquadSettings.vue'
import LogViewerContent from '../logs/LogViewerContent.vue'
import NotificationsContent from '../logs/NotificationsContent.vue'
import AppearanceSection from './appearance/AppearanceSection.vue'
import EnvironmentsSection from './environments/EnvironmentsSection.vue'
import GeneralSection from './general/GeneralSection.vue'
import KeyboardShortcutsSection from './shortcuts/KeyboardShortcutsSection.vue'

/** What each section of `settingsSections` shows. Loaded with the page, so that a link to a single setting finds it. */
export const sectionBodies: Record<string, Component> = {
  'general': GeneralSection,
  'appearance': AppearanceSection,
  'environments': EnvironmentsSection,
  'keyboard-shortcuts': KeyboardShortcutsSection,
  'notifications': NotificationsContent,
  'log-viewer': LogViewerContent,
  'model-providers': ProvidersSettings,
  'model-squad': ModelSquadSettings,
}
