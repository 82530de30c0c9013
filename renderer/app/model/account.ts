import type { AuthState } from '#shared/ipc/events.ts'
import { type CreditsStatus, unknownCredits } from '../../cloud/records/credits.ts'

export type { AuthState }

/** A sign-in request that runs; no second one starts meanwhile. */
export type LoginPendingAction = 'none' | 'email' | 'verify' | 'resend'

/** Who uses the page, the form with which they sign in, and their credits. */
export interface AccountFields {
  authState: AuthState
  /** Empty unless signed in, as the next two. */
  authAccountId: string
  /** Whose cloud can't be reached since the program has started. What is said meanwhile gets there later. */
  awaitedAccountId: string
  authEmail: string
  authLabel: string
  /** In "Local", who could go back into their account without a code. What is said there isn't theirs. */
  loggedInEmail: string
  loginScreen: 'email' | 'code'
  loginEmail: string
  /** Where the code was sent to. */
  loginSentEmail: string
  loginCode: string
  loginPendingAction: LoginPendingAction
  loginError: string | null
  loginInfo: string | null
  /** The cloud has ended the session, and nobody has logged in since or chosen to do without. */
  sessionHasEnded: boolean
  /** The account whose conversations have been loaded. */
  hydratedAccountId: string
  /** Grows whenever an account is forgotten. The next person begins with an empty composer. */
  accountGen: number
  credits: CreditsStatus
  creditsBusy: boolean
  creditsError: string | null
  creditsInfo: string | null
  /** The dialog that brings back the key of encrypted conversations. */
  recoveryModalOpen: boolean
}

export const initialAccount: Readonly<AccountFields> = {
  authState: 'checking',
  authAccountId: '',
  awaitedAccountId: '',
  authEmail: '',
  authLabel: '',
  loggedInEmail: '',
  loginScreen: 'email',
  loginEmail: '',
  loginSentEmail: '',
  loginCode: '',
  loginPendingAction: 'none',
  loginError: null,
  loginInfo: null,
  sessionHasEnded: false,
  hydratedAccountId: '',
  accountGen: 0,
  credits: unknownCredits,
  creditsBusy: false,
  creditsError: null,
  creditsInfo: null,
  recoveryModalOpen: false,
}

/** The states in which a person can work. */
export const isSignedInOrLocal = (state: AuthState): boolean => state === 'signed_in' || state === 'local_only'

/** Whether what is said belongs into the cloud, now or later. */
export const isKeptInCloud = ({ authState, awaitedAccountId }: AccountFields): boolean =>
  authState === 'signed_in' || awaitedAccountId !== ''

export const canLogOut = (account: AccountFields): boolean => isKeptInCloud(account) || account.loggedInEmail !== ''

/** Whether news that the cloud tells of an account concern the person who is signed in. */
export const isOfAccount = ({ authState, authAccountId }: AccountFields, accountId: string): boolean =>
  authState === 'signed_in' && ['', accountId].includes(authAccountId)

/** Answers carry the account that they were asked for; it is empty for conversations of this machine. */
export const isAskedFor = ({ authAccountId, authState }: AccountFields, accountId: string): boolean =>
  isSignedInOrLocal(authState) && accountId === authAccountId
