import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { drawPicture } from '../reading/drawPicture.ts'
import { isPictureType } from '../reading/fileKind.ts'

export const DEFAULT_IMAGE_QUALITY = 80

/** What would lose its movement or its sharp lines stays as it is. */
const isReducible = (type: string) => isPictureType(type) && type !== 'image/gif'

/** The marks of moving WebP and PNG pictures, which stand before their first frame. */
const MOVES = /^(?:RIFF.*ANIM.{10}ANMF|.PNG.*acTL)/s
const MARKS_LENGTH = 100_000

const isMoving = async (picture: Blob): Promise<boolean> => MOVES.test(new TextDecoder('latin1').decode(await picture.slice(0, MARKS_LENGTH).arrayBuffer()))

const SAMPLE = 256

/** JPEG has none: a cup that was cut out would stand on white, and a white logo vanish. */
async function hasClearParts(picture: Blob): Promise<boolean> {
  const bitmap = await createImageBitmap(picture, { resizeWidth: SAMPLE, resizeHeight: SAMPLE })
  const context = new OffscreenCanvas(SAMPLE, SAMPLE).getContext('2d')!
  context.drawImage(bitmap, 0, 0)
  bitmap.close()
  return context.getImageData(0, 0, SAMPLE, SAMPLE).data.some((value, index) => index % 4 === 3 && value < 255)
}

/** A picture encoded anew in its own size; whatever cannot be, comes back unchanged. */
export async function reduceImageFile({ file, qualityPercent }: { file: File, qualityPercent: number }): Promise<File> {
  if (!isReducible(file.type))
    return file
  try {
    const type = file.type === 'image/webp' ? file.type : 'image/jpeg'
    if (await isMoving(file) || (type !== file.type && await hasClearParts(file)))
      return file
    const quality = Math.min(100, Math.max(10, Math.round(qualityPercent))) / 100
    const reduced = await drawPicture(file, { type, quality })
    const name = type === file.type ? file.name : `${file.name.replace(/\.[^.]*$/, '')}.jpg`
    return new File([reduced], name, { type })
  }
  catch {
    return file
  }
}

/** Only if the user wants new pictures reduced. */
export async function reduceWhenWanted(file: File): Promise<File> {
  const { IMAGE_REDUCTION_MODE, IMAGE_REDUCTION_QUALITY } = SETTINGS_KEYS.ATTACHMENTS_STUDIO
  const settings = useSettingsStore()
  if (!isReducible(file.type) || await settings.findSetting(IMAGE_REDUCTION_MODE, 'off') !== 'auto')
    return file
  return reduceImageFile({
    file,
    qualityPercent: Number(await settings.findSetting(IMAGE_REDUCTION_QUALITY, String(DEFAULT_IMAGE_QUALITY))) || DEFAULT_IMAGE_QUALITY,
  })
}
