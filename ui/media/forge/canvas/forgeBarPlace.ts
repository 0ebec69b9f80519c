/** In the bar above a canvas: where its document shows its controls. */
export const forgeBarPlace = (splitId: string): string => `forge-controls-${splitId}`
