/** The columns beside the name, alike in the list and in its head. They stand in a row with `gap-3`. */
export const LIST_COLUMNS = {
  type: 'w-26 shrink-0 @max-xl:hidden',
  date: 'w-24 shrink-0 text-end @max-md:hidden',
  menu: '-me-1 size-7 shrink-0',
}
