export const isMotionReduced = (): boolean => matchMedia('(prefers-reduced-motion: reduce)').matches

/** How the page scrolls where a person should see which way it goes. Style sheets do not reach this. */
export const glide = (): ScrollBehavior => isMotionReduced() ? 'instant' : 'smooth'
