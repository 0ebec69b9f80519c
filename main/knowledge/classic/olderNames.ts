/*
 * Serves shared channels under two prefixes. The wrapped registry registers each of them a second
 * time under its older name, and a request arriving there leaves its id in a set. The wrapped
 * notify function looks into that set to decide whether an event also goes out under its older
 * name, so both must come from the same call.
 */
import type { ChannelRegistry, NotifyToWindow } from '#main/shell/channelRegistry.ts'
import { CLASSIC_ARCHIVE_REQUESTS, CLASSIC_EVENTS, CLASSIC_MESSAGES, CLASSIC_SOURCE_REQUESTS } from '#shared/channels/knowledgeClassic.ts'

const [CURRENT, OLDER] = ['knowledgeStackV2:', 'knowledgeStack:']
const SHARED = new Set<string>([...CLASSIC_SOURCE_REQUESTS, ...CLASSIC_ARCHIVE_REQUESTS, ...CLASSIC_MESSAGES].map(name => CURRENT + name))
const SHARED_EVENTS = new Set<string>(CLASSIC_EVENTS.map(name => CURRENT + name))

const toOlder = <Channel extends string>(channel: Channel) => channel.replace(CURRENT, OLDER) as Channel

/** What a request or an event is about. */
function idOf(record: unknown): string | undefined {
  const { exportId, importId, knowledgeStackId }: Partial<Record<string, string>> = typeof record === 'object' && record ? record : {}
  // The id of an export or import wins over that of the stack, so request and event must carry the
  // same kind of id to match.
  return exportId ?? importId ?? knowledgeStackId
}

/** Old and new stacks share the requests for sources and archives. A caller who uses their older names also gets the events under older names. */
export function createOlderNames({ notifyToWindow: notify }: { notifyToWindow: NotifyToWindow }) {
  const askedByOlderName = new Set<string | undefined>()

  function noted<Args extends unknown[], Answer>(work: (...args: Args) => Answer) {
    return (...args: Args): Answer => {
      // Noted before the work begins, so that events sent while it runs already go out under both
      // names.
      const id = idOf(args.at(-1))
      // An undefined entry would match every shared event that carries no id.
      if (id)
        askedByOlderName.add(id)
      return work(...args)
    }
  }

  const notifyToWindow: NotifyToWindow = (channel, payload) => {
    notify(channel, payload)
    if (SHARED_EVENTS.has(channel) && askedByOlderName.has(idOf(payload)))
      notify(toOlder(channel), payload)
  }

  return {
    notifyToWindow,
    /** What is registered here is served by both names. */
    withOlderNames: (channels: ChannelRegistry): ChannelRegistry => ({
      handle(channel, handler) {
        channels.handle(channel, handler)
        if (SHARED.has(channel))
          channels.handle(toOlder(channel), noted(handler))
      },
      handleFrom(channel, handler) {
        channels.handleFrom(channel, handler)
        if (SHARED.has(channel))
          channels.handleFrom(toOlder(channel), noted(handler) as typeof handler)
      },
      listen(channel, listener) {
        channels.listen(channel, listener)
        if (SHARED.has(channel))
          channels.listen(toOlder(channel), listener)
      },
    }),
  }
}
