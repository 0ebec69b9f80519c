/** Id of the element that holds an add-on's button; without `addOnId`, of what hides the buttons: the narrow bar's menu or the closed well. */
export const addOnPlaceId = (splitId: string, addOnId = 'hidden') => `addOn-${addOnId}-${splitId}`

/** The element beside which an add-on's picker opens. Without the bar, as in zen mode, it is the text field. */
export function findAddOnPlace(splitId: string, addOnId: string) {
  return [addOnPlaceId(splitId, addOnId), addOnPlaceId(splitId), splitId].map(id => document.getElementById(id)).find(element => element !== null)
}
