import { t } from '#ui/core/i18n/i18n.ts'

const MOST_NAME_CHARACTERS = 64
const MOST_DESCRIPTION_CHARACTERS = 1024

/** Why a new skill cannot have this name. Coding agents accept no other ones. */
export function checkSkillName(name: string, taken: readonly string[]): string | undefined {
  if (name.length > MOST_NAME_CHARACTERS)
    return t('skills.form.nameTooLong')
  if (/[^a-z\d-]/.test(name))
    return t('skills.form.nameCharacters')
  if (/^-|--|-$/.test(name))
    return t('skills.form.nameHyphens')
  // Some disks do not tell capitals from small letters.
  return taken.some(other => other.toLowerCase() === name) ? t('skills.form.nameTaken') : undefined
}

export function checkSkillDescription(description: string): string | undefined {
  return description.trim().length > MOST_DESCRIPTION_CHARACTERS ? t('skills.form.descriptionTooLong') : undefined
}

/** The nearest name that is allowed. */
export const toSkillName = (text: string): string => text.toLowerCase().replace(/[^a-z\d]+/g, '-').slice(0, MOST_NAME_CHARACTERS).replace(/^-|-$/g, '')
