/*
 * Keeps the user's replacements for built-in prompts as JSON in the settings, one row per prompt
 * id. Saving checks the id and stamps the time, and resetting writes null to the same row. Reading
 * feeds two consumers: the complete list for the settings and the single active text for the
 * prompt builders, both of which treat an unreadable row as no replacement.
 */
import type { BuiltInPromptId, CustomizablePrompt } from './builtInPrompts.ts'
import { Result } from '#ui/core/result.ts'
import { PROMPT_OVERRIDE_KEY_PREFIX } from '#ui/data/settings/settingKeys.ts'
import { fetchSettingValueByKey, saveSettingValueByKey } from '#ui/data/settings/settingRows.ts'
import { CUSTOMIZABLE_PROMPTS_CONFIG, isValidCustomPromptId } from './builtInPrompts.ts'

/** The user's own text in place of a built-in prompt, for the whole device. */
interface CustomPromptOverride { customPrompt: string, isActive: boolean, lastModified: string }

export interface CustomizablePromptEntry extends CustomizablePrompt, Partial<Omit<CustomPromptOverride, 'isActive'>> {
  /**
   * True also when nothing is stored, so only together with hasCustomVersion does it tell whether
   * a replacement is in use.
   */
  isActive: boolean
  hasCustomVersion: boolean
}

const keyOf = (id: string) => PROMPT_OVERRIDE_KEY_PREFIX + id

export function fetchCustomPrompt(id: BuiltInPromptId): Promise<Result<CustomPromptOverride | null>> {
  return Result.from(async () => {
    const stored = await fetchSettingValueByKey(keyOf(id))
    // A missing value or a failed read gives null, whereas damaged JSON makes the parser throw and
    // yields an error Result.
    return stored.isOk && stored.value ? JSON.parse(stored.value) as CustomPromptOverride | null : null
  })
}

export function fetchAllCustomPrompts(): Promise<Result<CustomizablePromptEntry[]>> {
  return Result.from(async () => {
    const entries: CustomizablePromptEntry[] = []
    for (const prompt of Object.values(CUSTOMIZABLE_PROMPTS_CONFIG)) {
      // An error counts as no replacement here, so one damaged row does not keep the other prompts
      // from being listed.
      const override = (await fetchCustomPrompt(prompt.id)).unwrap(stored => stored, () => null)
      entries.push({
        ...prompt,
        customPrompt: override?.customPrompt,
        isActive: override?.isActive ?? true,
        hasCustomVersion: Boolean(override?.customPrompt),
        lastModified: override?.lastModified,
      })
    }
    return entries
  })
}

export async function saveCustomPrompt(
  { promptId, customPrompt, isActive = true }: { promptId: string, customPrompt: string, isActive?: boolean },
): Promise<Result<void>> {
  // The id arrives as a plain string; this check keeps rows for unknown prompts from being
  // written.
  if (!isValidCustomPromptId(promptId))
    return Result.err(new Error(`Invalid prompt ID: ${promptId}`))
  const override: CustomPromptOverride = { customPrompt, isActive, lastModified: new Date().toISOString() }
  return (await saveSettingValueByKey(keyOf(promptId), JSON.stringify(override))).map(() => undefined)
}

export async function resetCustomPrompt(id: BuiltInPromptId): Promise<Result<void>> {
  return (await saveSettingValueByKey(keyOf(id), null)).map(() => undefined)
}

/** The text that replaces the built-in one; nothing when there is none, or none that can be read. */
export async function getActiveCustomPrompt(id: BuiltInPromptId): Promise<string | null> {
  return (await fetchCustomPrompt(id)).unwrap(override => override?.isActive ? override.customPrompt : null, () => null)
}
