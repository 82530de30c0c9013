/** Whether a text speaks of money in the words of wallets, which nobody should read who only talks with an agent. */
export const hasBannedCryptoTerms = (text: string): boolean =>
  /\b(sats|satoshis|bitcoin|lightning|wallet|lnbc|msat)\b/i.test(text)
