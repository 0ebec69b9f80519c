import type { ColorIcon } from '#ui/data/schema/selections.ts'

/** How a persona or a crew looks, as `ItemAvatar` and `PickerList` take it. */
export function faceOf({ colorIcon, extras }: { colorIcon: ColorIcon | null, extras?: Record<string, unknown> | null }, icon = 'tabler:user-scan') {
  return { icon: colorIcon?.name || icon, color: colorIcon?.color ?? undefined, image: extras?.avatarImageDataUrl as string | undefined }
}
