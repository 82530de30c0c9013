/*
 * Signs a person in with a Nostr key held by a browser extension. `signIn` builds an event that
 * names the sign-in address, has the extension sign it and posts the result to that address. The
 * command then turns success or failure into a tagged result, so its effect doesn't fail.
 */
import { Data, Effect } from 'effect'
import { hostCommand, type Tagged, tagged } from '#platform/page/index.ts'
import { CLOUD_ORIGIN } from '#shared/net/cloud-origins.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { hasDesktopBridge } from '../../host-bridge/host-kind.ts'
import { failureText } from '../failure-text.ts'
import { HttpJsonError } from '../http-json.ts'
import { NostrSignInAnswer } from '../records/command-answers.ts'
import { askFor } from './ask-for.ts'
import type { Failed } from './cloud-command.ts'
import { noCloud } from './without-cloud.ts'

interface UnsignedEvent {
  readonly kind: number
  readonly created_at: number
  readonly tags: readonly (readonly string[])[]
  readonly content: string
}

/**
 * Optional at both levels, since a page may have no extension, or one that can't sign.
 */
declare global {
  /** An extension of the browser that holds the person's key and signs with it. */
  var nostr: { signEvent?(event: UnsignedEvent): Promise<object> } | undefined
}

interface Results {
  SignedIn: { npub: string; next: string }
}
const Result = tagged<Results>()

/**
 * Used both in the signed event and for the request, so the two can't drift apart.
 */
const PATH = '/api/auth/nostr/nip98'
/** "Whoever signed this asks for that address." */
const HTTP_AUTH_EVENT = 27235
const NO_SIGNER =
  'No NIP-07 Nostr signer extension detected. Install a Nostr signer (e.g. Alby or nos2x) or continue with Google, Apple, or Email.'

class SigningFailed extends Data.TaggedError('SigningFailed')<{ message: string }> {}

/** Signs in with a key of Nostr. `next` is where the page goes from there. */
export const SignInWithNostr = hostCommand<{ next: string }, Tagged<Results> | Failed>('vantrel/SignInWithNostr', {
  mode: 'queue',
}).hosts({
  layerBrowser: ({ next }) =>
    Effect.match(signIn, {
      // An empty `next` leads to `/chat`, and an answer without an `npub` gives an empty one.
      onSuccess: ({ npub = '' }) => Result.SignedIn({ npub, next: next || '/chat' }),
      // Failures of the request get the status and the command's words; a `SigningFailed` already
      // has a message fit to show.
      onFailure: (error): Failed => ({
        _tag: 'Failed',
        message:
          error instanceof HttpJsonError
            ? failureText(error, 'status', 'Nostr NIP-98 verification failed')
            : error.message,
      }),
    }),
  layerNoop: () => Effect.succeed<Tagged<Results> | Failed>(noCloud),
})

const signIn = Effect.gen(function* () {
  // Looked up on each run, so an extension that appears after the page has loaded is still found.
  const signer = globalThis.nostr
  if (!signer?.signEvent) return yield* new SigningFailed({ message: NO_SIGNER })
  // Under the desktop bridge the signed address uses the cloud's origin in place of the page's
  // own.
  const origin = hasDesktopBridge() ? CLOUD_ORIGIN : location.origin
  // The time is in whole seconds: 1700000000999 ms becomes 1700000000.
  const unsigned = {
    kind: HTTP_AUTH_EVENT,
    created_at: Math.floor(Date.now() / 1000),
    tags: [
      ['u', `${origin}${PATH}`],
      ['method', 'POST'],
    ],
    content: '',
  }
  // A signer that throws or rejects, for instance when the person declines, ends as
  // `SigningFailed` with its message, and nothing is posted.
  const event = yield* Effect.tryPromise({
    try: async () => signer.signEvent?.(unsigned),
    catch: (error) => new SigningFailed({ message: messageOf(error) }),
  })
  return yield* askFor(NostrSignInAnswer, 'POST', PATH, { event, mode: 'signin' })
})
