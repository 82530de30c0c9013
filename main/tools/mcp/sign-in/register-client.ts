/*
 * Registers the program as an OAuth client with a server that allows it, and gives back the id and
 * perhaps a secret. It tries the fitting ways of authenticating one after another, and throws the
 * message of the last failure if none works.
 */
import { type JsonRecord, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { isThisComputer } from '../secure-url.ts'
import { AnswerTooLarge, askOAuthServer, type OAuthAnswer } from './oauth-request.ts'

/** As what the program is known to a server that signs people in. */
export interface RegisteredClient {
  readonly clientId: string
  readonly clientSecret?: string
}

export interface Registration {
  /** Where to register, if the server lets anybody do so. */
  readonly registration?: string
  readonly redirectUri: string
  /** What it publishes about itself. */
  readonly server?: JsonRecord
  /** Of the MCP server, for messages. */
  readonly host: string
}

export async function registerClient({
  registration,
  redirectUri,
  server,
  host,
}: Registration): Promise<RegisteredClient> {
  if (!registration) {
    const way = 'Connect it in Connected Accounts or paste a personal access token.'
    throw new Error(`${host} does not support automatic OAuth registration. ${way}`)
  }
  const way = URL.parse(redirectUri)
  const isNative = way?.protocol === 'http:' && isThisComputer(way.hostname)
  let failure = 'Dynamic client registration failed.'
  for (const method of methodsOf(server?.token_endpoint_auth_methods_supported)) {
    const client = {
      client_name: 'Vantrel Desktop',
      redirect_uris: [redirectUri],
      grant_types: ['authorization_code', 'refresh_token'],
      response_types: ['code'],
      token_endpoint_auth_method: method,
      application_type: isNative ? 'native' : 'web',
    }
    const headers = { accept: 'application/json', 'content-type': 'application/json' }
    const request = { method: 'POST', headers, body: JSON.stringify(client) }
    const answer = await askOAuthServer(registration, request, 12_000).catch((error) => {
      // Only an oversized answer leads on to the next method. Network errors and timeouts go
      // straight to the caller.
      if (error instanceof AnswerTooLarge) return null
      throw error
    })
    if (!answer) {
      failure = 'OAuth client registration response exceeded size limit.'
      continue
    }
    const clientId = trimmedTextOf(answer.body?.client_id)
    const clientSecret = trimmedTextOf(answer.body?.client_secret)
    // A successful status isn't enough: without a client id the answer counts as a failure.
    if (answer.ok && clientId) return { clientId, ...(clientSecret && { clientSecret }) }
    failure = `OAuth client registration with ${host} failed (${detailOf(answer)}).`
    // A 400 may mean that the server refuses this method, so the next is tried. With another
    // status a second attempt is not made.
    if (answer.status !== 400) break
  }
  throw new Error(failure)
}

function methodsOf(supported: unknown): readonly string[] {
  // A list with 'client_secret_post' but without 'none' leaves only the former. With no list at
  // all, both are tried, the one without a secret first.
  const needsSecret =
    Array.isArray(supported) && !supported.includes('none') && supported.includes('client_secret_post')
  return needsSecret ? ['client_secret_post'] : ['none', 'client_secret_post']
}

const detailOf = ({ body, status }: OAuthAnswer) =>
  textOf(body?.error_description) ?? textOf(body?.error) ?? `HTTP ${status}`
