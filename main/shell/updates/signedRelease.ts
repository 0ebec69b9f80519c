import { createPublicKey, verify } from 'node:crypto'
import { z } from 'zod'

/** What lies on the server: the description as text, since a signature holds for its very bytes. */
const envelopeSchema = z.object({ release: z.string(), signature: z.string() })

const releaseSchema = z.object({
  version: z.string().regex(/^\d+\.\d+\.\d+$/),
  releaseDate: z.string(),
  platform: z.string(),
  arch: z.string(),
  /** The archive's file name, beside this description on the server. */
  archive: z.string().regex(/^\w[\w.-]*$/),
  size: z.number().positive(),
  sha512: z.string().regex(/^[0-9a-f]{128}$/),
})

export type Release = z.infer<typeof releaseSchema>

/** Only what the makers have signed, and for this machine, is a release. */
export function readSignedRelease(text: string, publicKey: string, { platform, arch }: { platform: string, arch: string }): Release {
  const { release, signature } = envelopeSchema.parse(JSON.parse(text))
  const key = createPublicKey({ key: Buffer.from(publicKey, 'base64'), format: 'der', type: 'spki' })
  if (!verify(null, Buffer.from(release), key, Buffer.from(signature, 'base64')))
    throw new Error('The release is not signed by the makers of this program')
  const description = releaseSchema.parse(JSON.parse(release))
  if (description.platform !== platform || description.arch !== arch)
    throw new Error(`The release is for ${description.platform} on ${description.arch}`)
  return description
}
