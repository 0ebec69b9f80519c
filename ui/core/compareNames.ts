const collator = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })

/** As a person sorts: "Step 2" stands before "Step 10". */
export const compareNames = (a: { name: string }, b: { name: string }): number => collator.compare(a.name, b.name)
