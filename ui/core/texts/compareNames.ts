import { watch } from 'vue'
import { currentLanguage } from '../i18n/languageFormats.ts'

let collator: Intl.Collator
// Long lists compare thousands of times, so the language is not asked for each time.
watch(currentLanguage, language => collator = new Intl.Collator(language, { numeric: true, sensitivity: 'base' }), { immediate: true, flush: 'sync' })

/** As a person sorts: "Step 2" stands before "Step 10". */
export const compareTexts = (a: string, b: string): number => collator.compare(a, b)
export const compareNames = (a: { name: string }, b: { name: string }): number => compareTexts(a.name, b.name)

const withoutEnding = (fileName: string) => fileName.replace(/\.\w+$/, '')
/** The ending does not count: "Scan.jpg" stands before "Scan (2).jpg". */
export const compareFileNames = (a: { name: string }, b: { name: string }): number => compareTexts(withoutEnding(a.name), withoutEnding(b.name))
