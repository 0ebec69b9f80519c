/**
 * Describes ready-made crews as plain data, with no code that runs. An entry refers to its
 * personas by name, so the compiler does not notice a misspelt or renamed persona. The same
 * persona may sit in several crews: renaming `System Designer` would touch three entries here. The
 * crew's own name is also what marks it as installed, and there is no field for an older name, so
 * a renamed crew no longer matches one installed before.
 */
export interface RegistryCrew {
  /** A crew of this name counts as installed. */
  name: string
  description: string
  /**
   * Icon set and icon name, joined by a colon, as in `tabler:rocket`.
   */
  icon: string
  /**
   * May be left out, so readers of this field must cope with undefined, although the entries below
   * all set a hex value.
   */
  color?: string
  /**
   * Set for each crew on its own: `Hiring Round` is `manual`, the other entries are `auto`.
   */
  responseMode: 'auto' | 'manual'
  /**
   * Independent for `Change Review` and `Risk Round`, contextual for the rest. The `Editorial
   * Desk`, for one, describes steps that follow on each other.
   */
  contextMode: 'independent' | 'contextual'
  /** Of the ready-made personas, in the order of their turns. */
  personaNames: string[]
  /**
   * A closed set: a new category has to be added here before an entry can use it. At present two
   * crews fall under each of the four.
   */
  category: 'planningDelivery' | 'contentResearch' | 'peopleOperations' | 'dataRisk'
}

/** Groups whose members see different things in the same question. */
export const builtInCrews: RegistryCrew[] = [
  {
    name: 'Feature Kickoff',
    description: 'Whose problem is it, how would it work, and what speaks against it?',
    icon: 'tabler:rocket',
    color: '#22c55e',
    responseMode: 'auto',
    contextMode: 'contextual',
    personaNames: ['Product Strategist', 'System Designer', 'Devil\'s Advocate'],
    category: 'planningDelivery',
  },
  {
    name: 'Change Review',
    description: 'Reads a change for faults, for design and for whoever looks at it next.',
    icon: 'tabler:git-pull-request',
    color: '#8b5cf6',
    responseMode: 'auto',
    contextMode: 'independent',
    personaNames: ['Code Review Partner', 'System Designer', 'Programming Expert'],
    category: 'planningDelivery',
  },
  {
    name: 'Editorial Desk',
    description: 'Checks the claims, reads as a stranger, then edits.',
    icon: 'tabler:news',
    color: '#0ea5e9',
    responseMode: 'auto',
    contextMode: 'contextual',
    personaNames: ['Source Checker', 'Plain Reader', 'Writing Companion'],
    category: 'contentResearch',
  },
  {
    name: 'Research Table',
    description: 'An answer, its weakest point, and what to ask next.',
    icon: 'tabler:books',
    color: '#06b6d4',
    responseMode: 'auto',
    contextMode: 'contextual',
    personaNames: ['Research Analyst', 'Devil\'s Advocate', 'Socratic Tutor'],
    category: 'contentResearch',
  },
  {
    name: 'Hiring Round',
    description: 'From the work to be done to questions that are fair to everybody.',
    icon: 'tabler:users-plus',
    color: '#d946ef',
    responseMode: 'manual',
    contextMode: 'contextual',
    personaNames: ['Hiring Partner', 'Conversation Coach', 'Privacy Reviewer'],
    category: 'peopleOperations',
  },
  {
    name: 'After the Meeting',
    description: 'Minutes for the group, a page for those who decide.',
    icon: 'tabler:checklist',
    color: '#84cc16',
    responseMode: 'auto',
    contextMode: 'contextual',
    personaNames: ['Meeting Minutes Extractor', 'Executive Brief Writer'],
    category: 'peopleOperations',
  },
  {
    name: 'Incident Review',
    description: 'Finds the cause, what the numbers say, and what to change.',
    icon: 'tabler:urgent',
    color: '#f97316',
    responseMode: 'auto',
    contextMode: 'contextual',
    personaNames: ['Bug Triage Captain', 'Data Analyst', 'System Designer'],
    category: 'dataRisk',
  },
  {
    name: 'Risk Round',
    description: 'Looks for what could go wrong before somebody else finds it.',
    icon: 'tabler:shield-check',
    color: '#14b8a6',
    responseMode: 'auto',
    contextMode: 'independent',
    personaNames: ['Privacy Reviewer', 'Data Analyst', 'Devil\'s Advocate'],
    category: 'dataRisk',
  },
]
