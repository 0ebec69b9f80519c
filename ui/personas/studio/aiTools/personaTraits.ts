/*
 * Defines the traits a user can set for a persona and puts the chosen ones into words for the
 * model. The start values serve as the source of the types, of the trait names and of their order.
 * A profile keeps a value for each trait but lists separately which ones count, so a value can
 * exist without being sent.
 */
import { t } from '#ui/core/i18n/i18n.ts'

/** How a persona is to be. Numbers go up to ten. */
const START = {
  chattiness: 5,
  formality: 5,
  empathy: 5,
  detailLevel: 5,
  confidence: 5,
  pushback: 5,
  useExamples: 'whenUseful',
  formatting: 'lists',
  responseLength: 'medium',
  curiosity: 'asksOnce',
}
export type PersonaTraits = typeof START
export type TraitName = keyof PersonaTraits

/**
 * Traits without an entry here are the numeric ones.
 */
export const TRAIT_CHOICES: Partial<Record<TraitName, string[]>> = {
  useExamples: ['never', 'whenUseful', 'always'],
  formatting: ['plain', 'lists', 'headings'],
  responseLength: ['short', 'medium', 'long'],
  curiosity: ['neverAsks', 'asksOnce', 'asksOften'],
}

/**
 * The full Record makes a new trait fail to compile until it has a name here.
 */
const NAMES_FOR_MODEL: Record<TraitName, string> = {
  chattiness: 'Chattiness',
  formality: 'Formality',
  empathy: 'Empathy',
  detailLevel: 'Detail level',
  confidence: 'Confidence',
  pushback: 'Pushback/challenge level',
  useExamples: 'Examples',
  formatting: 'Formatting',
  responseLength: 'Response length',
  curiosity: 'Curiosity',
}
/**
 * The order of the keys in START decides the order of the lines in the profile text.
 */
export const TRAITS = Object.keys(START) as TraitName[]

export interface TraitProfile {
  values: PersonaTraits
  /** All other traits are left to the model. */
  chosen: TraitName[]
}
/**
 * Copies the values, so that changing one profile leaves the start values and other profiles
 * alone. They are flat, which makes a shallow copy enough.
 */
export const startTraits = (...chosen: TraitName[]): TraitProfile => ({ values: { ...START }, chosen })

export const labelOfChoice = (choice: string): string => t(`personaStudio.ai.choices.${choice}`)

/** Tells the model which traits were chosen; an empty text when there are none. */
export function buildTraitProfileText({ values, chosen }: TraitProfile): string {
  // Going through TRAITS instead of the chosen list gives a fixed order and drops duplicates.
  const lines = TRAITS.filter(trait => chosen.includes(trait)).map((trait) => {
    const value = values[trait]
    // A pushback of 7 becomes "7/10"; a choice is written with its translated label.
    return `- ${NAMES_FOR_MODEL[trait]}: ${typeof value === 'number' ? `${value}/10` : labelOfChoice(value)}`
  })
  return lines.length > 0 ? ['Assistant trait profile (apply as behavioral requirements):', ...lines].join('\n') : ''
}
