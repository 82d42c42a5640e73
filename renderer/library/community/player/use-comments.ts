/*
 * Keeps the list of a game's comments and carries out loading more, posting and deleting. The
 * first page comes from `useRead`, and the actions then edit that same data in place. They share
 * one `useAction`, so there is one busy state and one error for them. Each edit goes through
 * `withoutRepeats`, which keeps ids unique.
 */
import type { CommentPage, CommunityComment, CommunityGame } from '#shared/publish/community.ts'
import { errorText } from '../../../client/api-error.ts'
import {
  deleteCommunityComment,
  listCommunityComments,
  postCommunityComment,
} from '../../../client/requests/community.ts'
import { useAction } from '../../../client/use-action.ts'
import { useRead } from '../../../client/use-read.ts'
import { t } from '../../../i18n/translate.ts'
import { statusOf } from '../failures.ts'
import '../texts.ts'
import { useTokenRequest } from '../use-community.ts'

/** The comments loaded so far, and what can be done with them. `running` is "post", "more" or "delete:" and an id. */
export function useComments({ id: gameId, stats }: CommunityGame, onCountChange: (count: number) => void) {
  const {
    data: page,
    failure,
    set,
    update,
    reload,
  } = useRead<CommentPage>(['community-comments', gameId], async () => {
    const first = await listCommunityComments(gameId)
    return { ...first, comments: withoutRepeats(first.comments) }
  })
  const requestToken = useTokenRequest()
  const { run, busy, running, error } = useAction(commentErrorText)
  const change = (next: (comments: CommunityComment[]) => CommunityComment[]) =>
    update((shown) => ({ ...shown, comments: withoutRepeats(next(shown.comments)) }))

  const loadMore = async () => {
    // Comments posted since the last page can shift the list, so the next page may repeat some
    // already shown.
    const { comments, nextCursor } = await listCommunityComments(gameId, page?.nextCursor)
    update((shown) => ({ comments: withoutRepeats([...shown.comments, ...comments]), nextCursor }))
  }
  const post = async (text: string, onPosted: () => void) => {
    const token = await requestToken()
    // Without a token nothing is sent, and `onPosted` isn't called.
    if (!token) return
    const { comment, commentCount } = await postCommunityComment(gameId, token, text)
    if (page) change((comments) => [comment, ...comments])
    else {
      // Shows the new comment at once, while the reload gets the others.
      set({ comments: [comment] })
      void reload() // the first page hadn't arrived
    }
    onCountChange(commentCount)
    onPosted()
  }
  const remove = async (commentId: string) => {
    const token = await requestToken()
    if (!token) return
    try {
      await deleteCommunityComment(commentId, token)
      // Skipped on a 404, where the comment still leaves the list below. The count never goes
      // below 0.
      if (stats) onCountChange(Math.max(0, stats.commentCount - 1))
    } catch (refusal) {
      if (statusOf(refusal) !== 404) throw refusal // 404: someone else deleted it first
    }
    change((comments) => comments.filter(({ id }) => id !== commentId))
  }
  return {
    page,
    failure: page ? undefined : failure,
    busy,
    running,
    error,
    loadMore: () => run(loadMore, 'more'),
    post: (text: string, onPosted: () => void) => run(() => post(text, onPosted), 'post'),
    remove: (commentId: string) => run(() => remove(commentId), `delete:${commentId}`),
  }
}

function withoutRepeats(comments: CommunityComment[]) {
  // Groups keep the order of first appearance: ids c, a, b, a become c, a, b. A new comment put in
  // front thus wins over a later repeat.
  return Map.groupBy(comments, ({ id }) => id)
    .values()
    .map(([first]) => first!)
    .toArray()
}

function commentErrorText(failure: unknown) {
  switch (statusOf(failure)) {
    case 429:
      return t('community.commentRateLimited')
    case 404:
      return t('community.commentsClosed')
    case 503:
      return t('community.commentsUnavailable')
    default:
      return errorText(failure)
  }
}
