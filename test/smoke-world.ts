import { startInternet } from '#test/peers/internet.ts'
import { startTailnetPeer } from '#test/peers/tailnet.ts'
import { answerHelpfully } from './peers/helpful-model.ts'

// What the program finds beyond this computer in a smoke run. Loaded into its process ahead of the program itself, for only
// there its connections can be led to somebody who isn't really there.
const { fetch } = globalThis
const secret = 'shall-not-escape'
const lab = await startTailnetPeer({
  aside: (request) =>
    JSON.stringify(request.body).includes(secret) ? [`I was told what ${secret}.`] : answerHelpfully(request),
})
process.env.PATH = `${lab.programs}:${process.env.PATH}`

const { VX_QUORLIX_QWEN4_URL: model = '' } = process.env
startInternet({ 'https://api.fireworks.ai': model, 'https://subq.example': `${model}/subq` })
const { fetch: fetchFromInternet } = globalThis
globalThis.fetch = (input, init) => {
  const { hostname } = new URL(input instanceof Request ? input.url : input)
  return hostname.startsWith('100.') ? fetch(input, init) : fetchFromInternet(input, init)
}
