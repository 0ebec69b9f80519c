/** The chosen model embeds nothing at all: no other source would fare better. */
export class UnusableModel extends Error {}
