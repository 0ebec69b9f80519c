import type { ColorIcon } from '#ui/data/schema/selections.ts'
import { shrinkPicture } from '#ui/context/library/shrinkPicture.ts'

/** How a persona or a crew looks, as `ItemAvatar` and `PickerList` take it. A deleted persona has a face, too. */
export function faceOf(
  row: { colorIcon: ColorIcon | null, extras?: Record<string, unknown> | null } | undefined,
  icon = row ? 'tabler:user-scan' : 'tabler:user-question',
) {
  const { colorIcon, extras } = row ?? {}
  return { icon: colorIcon?.name || icon, color: colorIcon?.color ?? undefined, image: extras?.avatarImageDataUrl as string | undefined }
}

/** A chosen picture, no larger than faces are drawn: lists read all rows at once, and the user's goes along with every message. */
export const toFacePicture = async (dataUrl: string | null): Promise<string | null> => dataUrl && shrinkPicture(dataUrl, { maxSide: 96, smallEnough: 8000 })
