/*
 * Plays the sharing service and its storage from one map of records that lives as long as the
 * service object. An upload takes up to three steps: presign creates a record without bytes and
 * hands out an address, answerStorage puts the bytes into the record, and finalize marks it as
 * final. List shows only records that have bytes and are final, while a download needs just the
 * bytes. The two answering methods are separate because the first trusts the given team ids and
 * the second checks only what the address and the upload carry.
 */
import type { ServerResponse } from 'node:http'
import type { ArtifactIdentity, ArtifactPresignRequest } from '#shared/cloud/artifactsApiClient.ts'
import type { RecordedRequest } from './standIn.ts'
import { randomBytes } from 'node:crypto'
import { sendJson } from './standIn.ts'

interface ArtifactRecord {
  id: string
  identity: ArtifactIdentity
  name: string
  contentType: string
  bytes?: Uint8Array
  /** The end of the upload was confirmed, which items of a folder do not need. */
  isFinal: boolean
}

const refusal = (code: string, message: string) => `<?xml version="1.0" encoding="UTF-8"?><Error><Code>${code}</Code><Message>${message}</Message></Error>`

/**
 * What teams share, and the storage that holds it. The name of an item may say what happens to it:
 * "unlisted" gets no address, "by form" one for a form, "forbidden" is refused, "unfinished" cannot be
 * finalised, and what is "endless" the storage never answers.
 */
export function createArtifactService() {
  const records = new Map<string, ArtifactRecord>()

  // An upload makes a fresh record even for an item that already has one, so older uploads stay in
  // the map until they are deleted by record id. An item that gets no address is left out, so the
  // result can be shorter than the request. Each entry repeats its request, which lets the caller
  // match them.
  function presign({ operation, items }: ArtifactPresignRequest, origin: string): unknown[] {
    return items.filter(({ name }) => !name.includes('unlisted')).flatMap((request): unknown[] => {
      const { identity, name, contentType = 'application/octet-stream' } = request
      if (operation === 'download') {
        // A map keeps the order of insertion, so findLast picks the newest upload of the item.
        // Records without bytes are passed over: after a second presign whose upload has not come,
        // the first upload is still served.
        const found = [...records.values()].findLast(record => record.bytes && record.identity.teamId === identity.teamId && record.identity.itemId === identity.itemId)
        return found ? [{ presigned: { url: `${origin}/storage/${found.id}`, method: 'GET', headers: {}, objectKey: found.id }, request }] : []
      }
      const id = randomBytes(8).toString('hex')
      // Items of a folder start as final and are listed as soon as their bytes arrive.
      records.set(id, { id, identity, name, contentType, isFinal: identity.scope === 'folder' })
      const target = name.includes('by form')
        ? { method: 'POST', fields: { key: id, policy: 'signed' } }
        : { method: 'PUT', headers: { 'Content-Type': contentType } }
      return [{ presigned: { url: `${origin}/storage/${id}`, objectKey: `teams/${identity.teamId}/${id}`, ...target }, record: { id }, request }]
    })
  }

  return {
    /** What the members of the teams may ask. */
    answer({ method, path, headers, body }: RecordedRequest, response: ServerResponse, teamIds: string[]): void {
      const { pathname, searchParams } = new URL(path, `http://${headers.host}`)
      const route = `${method} ${pathname.replace('/api/artifact/', '')}`
      if (route === 'POST presign') {
        // One item of a foreign team refuses the whole request. A body without items is refused
        // too, whereas an empty list passes and gets an empty answer.
        if (!body.items?.every((item: { identity: ArtifactIdentity }) => teamIds.includes(item.identity.teamId)))
          return sendJson(response, { statusMessage: 'You do not belong to this team.' }, 403)
        return sendJson(response, { items: presign(body, `http://${headers.host}`) })
      }
      if (route === 'GET list')
        return sendJson(response, { items: [...records.values()].filter(({ identity, bytes, isFinal }) => bytes && isFinal && identity.teamId === searchParams.get('teamId')).map(({ id, name, identity }) => ({ id, name, identity })) })
      // A deletion names the record at the end of its path, other requests in their body. This
      // lookup must stay below presign and list, which have no record to name and would end in the
      // 404.
      const record = records.get(method === 'DELETE' ? pathname.split('/').at(-1)! : body.recordId)
      if (!record)
        return sendJson(response, { statusMessage: 'No such artifact.' }, 404)
      if (method === 'DELETE') {
        records.delete(record.id)
        return sendJson(response, { ok: true })
      }
      // Finalising needs the bytes first. An unknown route that names an existing record also ends
      // here with 409, not with 404.
      if (route !== 'POST finalize' || !record.bytes || record.name.includes('unfinished'))
        return sendJson(response, { statusMessage: 'Nothing was uploaded.' }, 409)
      record.isFinal = true
      sendJson(response, { ok: true })
    },

    /** Addresses of the storage are signed, so requests to them carry no login. */
    async answerStorage({ method, path, headers, bytes }: RecordedRequest, response: ServerResponse): Promise<unknown> {
      const refuse = (status: number, code: string, message: string) => response.writeHead(status, { 'Content-Type': 'application/xml' }).end(refusal(code, message))
      // The whole rest after the last slash is the key, so an address with a query would find no
      // record.
      const record = records.get(path.split('/').at(-1)!)
      if (!record)
        return refuse(404, 'NoSuchKey', 'The key does not exist')
      if (method === 'GET')
        return response.writeHead(200, { 'Content-Type': record.contentType, 'Content-Length': record.bytes?.length }).end(record.bytes)
      // Returning without touching the response leaves the request open until the other side gives
      // up.
      if (record.name.includes('endless'))
        return
      if (record.name.includes('forbidden'))
        return refuse(403, 'AccessDenied', 'Access Denied')
      // A body sent in chunks of unknown length has no such header and gets 411, even if all else
      // is right.
      if (!headers['content-length'])
        return refuse(411, 'MissingContentLength', 'You must provide the Content-Length HTTP header.')
      if (method === 'PUT') {
        // The upload must repeat exactly the content type that presign put into the record. A
        // login header counts as a mismatch as well.
        if (headers['content-type'] !== record.contentType || headers.authorization)
          return refuse(403, 'SignatureDoesNotMatch', 'The request does not match its signature')
        record.bytes = bytes
      }
      else {
        // Response serves as the parser of the form. It needs the original content type, since
        // that holds the boundary between the parts.
        const form = await new Response(bytes as BodyInit, { headers: { 'Content-Type': String(headers['content-type']) } }).formData()
        // The fields must come back as presign gave them, and the file must be the last field:
        // key, policy, file passes, but key, file, policy is refused.
        if (form.get('key') !== record.id || form.get('policy') !== 'signed' || [...form.keys()].at(-1) !== 'file')
          return refuse(403, 'AccessDenied', 'Invalid according to Policy')
        record.bytes = await (form.get('file') as File).bytes()
      }
      response.writeHead(200).end()
    },
  }
}
