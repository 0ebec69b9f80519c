/*
 * Describes the prompts room to the app as plain data: its commands, pages, footer entries,
 * composer buttons and the functions it answers with. Most components and the heavier functions
 * are given as loaders and imported only when called, while the tag functions, fillVariables and
 * turnstileHolder are imported at once. Former addresses stay in the list of pages and redirect.
 * What concerns skills depends partly on isRunningAsApp, which is asked once when this module is
 * evaluated: without it there is neither a page for skills nor a start-up step.
 */
import type { Room } from '#ui/core/room.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { fetchAllTags, fetchPromptTagsMap } from '#ui/data/tags/tags.ts'
import { fillVariables } from './composer/typedVariables.ts'
import { turnstileHolder } from './turnstiles/library/turnstileHolder.ts'

/**
 * Shared by the current page and the former addresses, so they all lead to the same component.
 */
const studio = () => import('./studio/PromptStudio.vue')
/**
 * Offered both beside the system prompt and in the message editor.
 */
const fieldButton = () => import('./picker/PromptFieldButton.vue')

/** Texts that one sends again and again, and the steps that are made of them. */
export const prompts: Room = {
  name: 'prompts',
  commands: [
    {
      name: 'openPromptsLibrary',
      icon: 'IconPromptsStudio',
      keywords: ['prompts', 'templates'],
      to: '/prompt-studio',
      shortcutId: 'navigation.open-prompts-library',
    },
    {
      name: 'openTurnstiles',
      icon: 'IconTurnstile',
      keywords: ['turnstiles', 'steps', 'workflow'],
      to: '/turnstiles',
      shortcutId: 'navigation.open-turnstiles',
    },
    { name: 'openSkills', icon: 'tabler:components', keywords: ['skills', 'agents'], to: '/skills-studio', isDesktopOnly: true },
  ],
  pages: [
    // Former addresses, which still have to work.
    { path: '/prompt-studio/compose', layout: 'panel', page: studio, beforeEnter: () => '/prompt-studio/new' },
    { path: '/prompt-studio/:section(discover|sandbox)', layout: 'panel', page: studio, beforeEnter: () => '/prompt-studio' },
    { path: '/prompt-studio/:section?', layout: 'panel', page: studio },
    { path: '/turnstiles/:section?', layout: 'panel', page: () => import('./turnstiles/studio/TurnstilesStudio.vue') },
    // Skills lie on the disk.
    ...isRunningAsApp ? [{ path: '/skills-studio/:section?', layout: 'panel' as const, page: () => import('./skills/SkillsStudio.vue') }] : [],
  ],
  footer: [
    {
      id: 'prompts-studio',
      order: 55,
      label: 'prompts',
      icon: 'IconPromptsStudio',
      route: '/prompt-studio',
      // A loader like the others, so listing the footer entry does not pull in the library store.
      activity: () => import('./library/installingActivity.ts'),
    },
    {
      id: 'turnstile',
      order: 56,
      label: 'turnstileStudio.title',
      icon: 'IconTurnstile',
      route: '/turnstiles',
      activity: () => import('./turnstiles/library/installingActivity.ts'),
    },
    {
      id: 'skills-studio',
      order: 57,
      label: 'skills.title',
      icon: 'tabler:components',
      route: '/skills-studio',
      desktopOnly: true,
      // The page behind this route is registered only in the app; desktopOnly has to stay set so
      // that the entry matches it.
      activity: () => import('./skills/installingActivity.ts'),
    },
  ],
  startUp: isRunningAsApp ? { 'skills for coding agents': () => import('./skills/store/installedSkills.ts').then(m => m.syncSkillLinks()) } : {},
  restsOnArrival: [db => import('#ui/data/skills/skillPreferences.ts').then(m => m.switchOffForeignSkills(db))],
  squadTasks: ['promptsStudio', 'skillsStudio'],
  composer: [
    {
      id: 'prompt-library',
      order: 20,
      group: 'model',
      defaultVisible: false,
      button: () => import('./composer/PromptsButton.vue'),
      menuEntry: { label: 'prompts', icon: 'tabler:books' },
      // Loaded apart from the button, so showing the button does not bring in the picker.
      picker: () => import('./composer/ComposerPromptPicker.vue'),
    },
    {
      id: 'prompt-variables',
      order: 25,
      group: 'model',
      defaultVisible: true,
      button: () => import('./composer/VariablesButton.vue'),
      picker: () => import('./composer/ComposerVariables.vue'),
      // The same component as the button. A module is evaluated once, so the second import costs
      // nothing more.
      status: () => import('./composer/VariablesButton.vue'),
    },
    {
      id: 'turnstiles',
      order: 90,
      group: 'tools',
      defaultVisible: false,
      button: () => import('./turnstiles/composer/TurnstileButton.vue'),
      menuEntry: { label: 'turnstile.title', icon: 'tabler:playlist' },
      picker: () => import('./turnstiles/composer/QueuePicker.vue'),
      // Unlike the variables above, turnstiles have a component of their own for the status.
      status: () => import('./turnstiles/composer/RunControls.vue'),
    },
  ],
  composerStrips: [
    { place: 'above', order: 10, component: () => import('./turnstiles/composer/TurnstileStrip.vue') },
    { place: 'inside', order: 0, component: () => import('./composer/slashKey.ts') },
  ],
  systemPromptTools: [() => import('./library/QuickPromptSave.vue'), fieldButton],
  messageEditorTools: [fieldButton],
  workspaceCopies: [{
    id: 'prompts',
    order: 20,
    label: 'prompts',
    isPreselected: false,
    tables: ['tags', 'promptsLibraryFolders', 'promptsLibraryPrompts', 'promptsVersions', 'promptsToTags'],
  }],
  attachmentHolders: [turnstileHolder],
  answers: {
    fetchTags: fetchAllTags,
    fetchTagsOfPrompts: fetchPromptTagsMap,
    fillVariables,
    // Passes its arguments on unchanged once the module is there. Callers get a promise because of
    // the import, whatever the function itself returns, and a failed import rejects it.
    takeInPrompt: (...args) => import('./composer/takeInPrompt.ts').then(m => m.takeInPrompt(...args)),
    // Loaded late in the same way, so the queue is not imported before a turnstile is started
    // through here or something else needs it.
    startTurnstile: (...args) => import('./turnstiles/queue/keptQueue.ts').then(m => m.startTurnstile(...args)),
  },
}
