import { t } from '#ui/core/i18n/i18n.ts'

const MOST_NAME_CHARACTERS = 64
const MOST_DESCRIPTION_CHARACTERS = 1024

/** Why a new skill cannot have this name. Coding agents accept no other ones. */
export function checkSkillName(name: string, taken: readonly string[]): string | undefined {
  const reason = name.length > MOST_NAME_CHARACTERS
    ? 'nameTooLong'
    : /[^a-z\d-]/.test(name)
      ? 'nameCharacters'
      : /^-|--|-$/.test(name)
        ? 'nameHyphens'
        // Some disks do not tell capitals from small letters.
        : taken.some(other => other.toLowerCase() === name) ? 'nameTaken' : undefined
  return reason && t(`skills.form.${reason}`)
}

export function checkSkillDescription(description: string): string | undefined {
  return description.trim().length > MOST_DESCRIPTION_CHARACTERS ? t('skills.form.descriptionTooLong') : undefined
}

/** The nearest name that is allowed. */
export const toSkillName = (text: string): string => text.toLowerCase().replace(/[^a-z\d]+/g, '-').slice(0, MOST_NAME_CHARACTERS).replace(/^-|-$/g, '')
