/** Reads a number as people write it: with a comma for the point, and whole ones also with thousands set apart. */
export function readTypedNumber(text: string, isWhole: boolean): number | undefined {
  const typed = text.trim()
  const isGrouped = isWhole && /^-?\d{1,3}(?:[.,\s'’]\d{3})+$/.test(typed)
  const number = Number(isGrouped ? typed.replace(/[.,\s'’]/g, '') : typed.replace(',', '.'))
  return typed !== '' && Number.isFinite(number) ? number : undefined
}
