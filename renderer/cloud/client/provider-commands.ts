/*
 * Connects, completes, saves, refreshes and removes provider accounts, each through one HTTP
 * request built by `cloudCommand`. An OAuth login takes two of them: the start answers with a
 * flow, and the completion sends a `flowId` together with the callback input. The commands that
 * end with an account share `saved`, so they give the same `Saved` result and invalidate the same
 * tag as a disconnect does. Starting a login invalidates nothing, as no account has changed yet.
 * Secrets travel wrapped through the arguments and are opened by the functions that build the
 * request body.
 */
import { Effect, Redacted, Schema } from 'effect'
import { command, type Tagged, tagged } from '#platform/page/index.ts'
import { flag, maybe, nullable, oneOf, text } from '../contract/fields.ts'
import { ProviderAccountAnswer, ProviderOAuthAnswer } from '../records/command-answers.ts'
import {
  OAuthCallbackMode,
  OAuthProvider,
  type ProviderAccount,
  ProviderBackend,
} from '../records/provider-accounts.ts'
import { type ArgsOf, cloudCommand } from './cloud-command.ts'
import { ProviderAccountsTag } from './connection-tags.ts'
import { openOutside } from './open-outside.ts'
import { noCloud } from './without-cloud.ts'

/** Connects the account with makers of models. Secrets are wrapped, so that no log shows them, until they are sent. */

const Secret = Schema.Redacted(Schema.String)

interface Results {
  Started: typeof ProviderOAuthAnswer.Type
  Saved: { account: ProviderAccount }
  Disconnected: { providerAccountId: string }
}
const Result = tagged<Results>()
export type ProviderAccountSaved = Tagged<Results, 'Saved'>

const invalidates = [ProviderAccountsTag]
/**
 * Spread first into a command's options, so that the command can add its own `body` and `failure`
 * after it.
 */
const saved = {
  invalidates,
  answer: ProviderAccountAnswer,
  done: ({ account }: typeof ProviderAccountAnswer.Type) => Result.Saved({ account }),
  noop: () => noCloud,
}

const credential = {
  provider: oneOf('anthropic openai google'),
  authKind: oneOf('api_key setup_token vertex_adc'),
  ...maybe({ backend: ProviderBackend, ...text('label'), ...nullable(text('teamId')) }),
  secret: Secret,
  ...maybe({ secondarySecret: Secret, ...text('baseUrl organizationId awsRegion gcpProject gcpLocation') }),
}

export const providerCommands = {
  StartProviderOAuth: cloudCommand(
    'vantrel/StartProviderOAuth',
    'POST /api/provider-accounts/{provider}/oauth/start',
    {
      provider: OAuthProvider,
      ...maybe({
        ...text('label'),
        ...nullable(text('teamId')),
        ...text('returnTo'),
        callbackMode: OAuthCallbackMode,
      }),
    },
    {
      leavesOutEmpty: true,
      failure: ['status', 'Could not start login flow'],
      answer: ProviderOAuthAnswer,
      done: (flow) => Result.Started(flow),
      noop: () => noCloud,
    },
  ),
  CompleteProviderOAuth: cloudCommand(
    'vantrel/CompleteProviderOAuth',
    'POST /api/provider-accounts/{provider}/oauth/callback',
    { provider: OAuthProvider, ...text('flowId'), callbackInput: Secret },
    {
      ...saved,
      // The input goes out under another name, `callbackUrl`. The provider is not repeated here
      // because the path already holds it.
      body: ({ flowId, callbackInput }) => ({ flowId, callbackUrl: unwrapped(callbackInput) }),
      failure: ['status', 'Could not complete login'],
    },
  ),
  SaveProviderCredential: cloudCommand(
    'vantrel/SaveProviderCredential',
    'POST /api/provider-accounts/api-key',
    credential,
    { ...saved, body: credentialBody, failure: ['status', 'Could not save provider credentials'] },
  ),
  DisconnectProviderAccount: cloudCommand(
    'vantrel/DisconnectProviderAccount',
    'DELETE /api/provider-accounts/{providerAccountId}',
    text('providerAccountId'),
    {
      mode: 'concurrent',
      invalidates,
      failure: ['status', 'Could not disconnect provider account'],
      answer: Schema.Unknown,
      // Whatever the cloud answers is accepted and ignored, so the id in the result comes from the
      // arguments.
      done: (_, { providerAccountId }) => Result.Disconnected({ providerAccountId }),
      noop: () => noCloud,
    },
  ),
  RefreshProviderAccount: cloudCommand(
    'vantrel/RefreshProviderAccount',
    'POST /api/provider-accounts/{providerAccountId}/refresh',
    { ...text('providerAccountId'), ...maybe(flag('force')) },
    {
      ...saved,
      // Leaving `force` out means true; only an explicit false asks for an unforced refresh.
      body: ({ force = true }) => ({ force }),
      failure: ['status', 'Could not refresh provider account'],
    },
  ),
}

/** The page on which the person allows it. */
export const OpenProviderAuthUrl = command<{ url: string }>('vantrel/OpenProviderAuthUrl', ({ url }) =>
  Effect.sync(() => void openOutside(url)),
)

/**
 * Returns plain text, so call it only while a body is being built. As a const below the commands,
 * it can't be called before this module has loaded.
 */
const unwrapped = (secret: Redacted.Redacted) => Redacted.value(secret).trim()

/**
 * Blank and null texts are dropped after trimming: a label of ' Work ' with a null `teamId` sends
 * just `label: 'Work'`. Region and project fields are not passed on here, because `secretsOf` adds
 * them only for the backends that use them.
 */
function credentialBody(given: ArgsOf<typeof credential>): object {
  const { provider, authKind, backend, label, teamId, baseUrl, organizationId } = given
  const texts = Object.entries({ label, teamId, baseUrl, organizationId })
    .map(([name, value]) => [name, value?.trim()] as const)
    .filter(([, value]) => value)
  return { provider, authKind, ...(backend && { backend }), ...Object.fromEntries(texts), ...secretsOf(given) }
}

/** Each kind of credential has fields of its own. */
function secretsOf(given: ArgsOf<typeof credential>): object {
  // The order of the cases matters: a setup token wins over any backend, and Bedrock is tried
  // before Vertex.
  const { authKind, backend, awsRegion = '', gcpProject = '', gcpLocation = '' } = given
  const secret = unwrapped(given.secret)
  // A missing or blank second secret becomes '', which makes Bedrock send one API key instead of a
  // key pair.
  const second = given.secondarySecret ? unwrapped(given.secondarySecret) : ''
  if (authKind === 'setup_token') return { setupToken: secret }
  if (backend === 'bedrock') {
    const keys = second ? { awsAccessKeyId: secret, awsSecretAccessKey: second } : { bedrockApiKey: secret }
    return { awsRegion: awsRegion.trim(), ...keys }
  }
  if (authKind === 'vertex_adc' || backend === 'vertex') {
    // The secret is already trimmed, so spaces before a pasted JSON object don't hide its brace.
    // Anything else counts as an access token.
    const key = secret.startsWith('{') ? { serviceAccountJson: secret } : { vertexAccessToken: secret }
    // A blank location falls back to a default, while a blank project is sent as it is.
    return { gcpProject: gcpProject.trim(), gcpLocation: gcpLocation.trim() || 'us-central1', ...key }
  }
  return { apiKey: secret }
}
