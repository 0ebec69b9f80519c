import type { LocationQueryRaw, RouteLocationRaw } from 'vue-router'

interface ConversationAddress {
  cid?: string
  /** The project of a new conversation. */
  projectId?: string
  /** `t` names the kind of a new one: "cd" agent, "crew", "pm" persona, "is" media, "fc" Forge, "v" vapor. */
  query?: LocationQueryRaw
  hash?: string
}

/** The one place that knows how a conversation is addressed. Without `cid` it is a new conversation. */
export function conversationRoute({ cid, projectId, query, hash }: ConversationAddress): RouteLocationRaw {
  return {
    path: cid ? `/c/t/${cid}` : '/c/t/new',
    query: { ...query, ...(!cid && projectId && { project: projectId }) },
    hash,
  }
}

/** The stored conversation that a path shows; none on the page of a new one. */
export function conversationIdOfPath(path: string): string | undefined {
  const id = /^\/c\/t\/([^/]+)/.exec(path)?.[1]
  return id === 'new' ? undefined : id
}
