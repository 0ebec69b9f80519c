export const annotationTools = [
  { id: 'brush', icon: 'tabler:brush' },
  { id: 'arrow', icon: 'tabler:arrow-up-right' },
  { id: 'rectangle', icon: 'tabler:rectangle' },
  { id: 'ellipse', icon: 'tabler:circle' },
  { id: 'text', icon: 'tabler:letter-t' },
  { id: 'mosaic', icon: 'tabler:grid-pattern' },
  { id: 'crop', icon: 'tabler:crop' },
] as const
export type AnnotationTool = typeof annotationTools[number]['id']

/** Inks that stand out on most pictures. They are drawn into the file, so they follow no theme. */
export const annotationColors = [
  { name: 'red', value: '#ef4444' },
  { name: 'amber', value: '#f59e0b' },
  { name: 'green', value: '#22c55e' },
  { name: 'blue', value: '#3b82f6' },
  { name: 'white', value: '#ffffff' },
  { name: 'black', value: '#111827' },
] as const
