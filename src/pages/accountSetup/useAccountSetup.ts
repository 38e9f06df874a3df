import { computed, reactive, ref, watch } from 'vue'
import type { ServerEndpoint, SubmittedCredentials } from '#main/accounts/channels.ts'
import { visibleAddress } from '#main/foundation/addresses/addressHeaders.ts'
import { useBuildOffers } from '#pages/composables/useBuildOffers.ts'
import { useConfirm } from '#pages/composables/useConfirm.ts'
import { useOnlineState } from '#pages/composables/useOnlineState.ts'
import { t } from '#pages/i18n.ts'
import { type ConsentQuestion, enteredServers, findServers, type ServerPair } from './findServers.ts'
import { BRIDGE, domainOf, providerOf, providerToSignInAt, type SignInProvider } from './providers.ts'
import {
  type ConnectionFailure,
  credentialsOf,
  emptyServer,
  endpointOf,
  errorsOf,
  fieldsOf,
  hasAnswered,
  isCertificateProblem,
  isUnreachable,
  missingIn,
  needsOwnSignIn,
  type ServerErrors,
  type Side,
  testServer,
  withServerWords,
} from './serverForm.ts'
import { signInAt } from './signIn.ts'
import { agreesToGoWithoutSending } from './withoutSending.ts'

type SignInWay = 'password' | SignInProvider
/** What the setup is doing, for the user to read. */
type Work = 'finding' | 'signingIn' | 'incoming' | 'outgoing' | 'saving'

export interface CertificateProblem {
  side: Side
  host: string
  failure: ConnectionFailure
}

interface SetupErrors {
  email?: string
  password?: string
  /** Concerns no single field. */
  general?: string
  incoming: ServerErrors
  outgoing: ServerErrors
}

/** Sets one account up, from the address to the saved account; `finished` runs at the end. */
export function useAccountSetup(finished: (address: string) => void) {
  const { confirm } = useConfirm()
  const { isOnline } = useOnlineState()
  const form = reactive({
    name: '',
    email: '',
    password: '',
    /** Null: as the address's provider wants it. */
    way: null as SignInWay | null,
    incoming: emptyServer('incoming'),
    outgoing: emptyServer('outgoing'),
    /** The outgoing server has a user name and password of its own. */
    signsInTwice: false,
  })
  const step = ref<'address' | 'servers'>('address')
  const work = ref<Work | null>(null)
  const certificate = ref<CertificateProblem | null>(null)
  const errors = reactive<SetupErrors>({ incoming: {}, outgoing: {} })

  const address = () => visibleAddress(form.email)
  const provider = computed(() => providerOf(address()))
  const offers = useBuildOffers()
  /** Where the address's provider lets the user sign in, if this build can. */
  const signIn = computed(() =>
    provider.value?.signIn && offers.value[provider.value.signIn] ? provider.value.signIn : undefined,
  )
  /** The user's own choice holds until they are back at the address. */
  const way = computed<SignInWay>({
    get: () => form.way ?? signIn.value ?? 'password',
    set: chosen => {
      form.way = chosen
    },
  })

  let running = new AbortController()
  /** The address whose servers the form was filled with; later changes of the user's own stay. */
  let proposedFor = ''
  let hostAskedAbout = ''

  watch(
    () => form.email,
    () => {
      errors.email = ''
    },
  )
  watch(
    () => form.password,
    () => {
      errors.password = ''
    },
  )

  function clearErrors(): void {
    Object.assign(errors, { email: '', password: '', general: '', incoming: {}, outgoing: {} })
  }

  /** True when the form can be tried; otherwise it tells what is missing. */
  function isComplete(): boolean {
    clearErrors()
    if (!/^[^\s@]+@[^\s@]+\.[^\s@.]+$/.test(address())) errors.email = t('accountWizard.addressInvalid')
    if (way.value === 'password') {
      if (!form.password) errors.password = t('accountWizard.passwordMissing')
      if (step.value === 'servers') {
        if (!form.signsInTwice && needsOwnSignIn(form, hostAskedAbout)) {
          hostAskedAbout = form.outgoing.host
          form.signsInTwice = true
        }
        errors.incoming = missingIn(form.incoming)
        errors.outgoing = missingIn(form.outgoing)
        if (form.signsInTwice && !form.outgoing.password) {
          errors.outgoing.password = t('imapSmtpForm.passwordMissing')
        }
      }
    }
    return ![
      errors.email,
      errors.password,
      ...Object.values({ ...errors.incoming, ...errors.outgoing }),
    ].some(Boolean)
  }

  async function connect(): Promise<void> {
    if (work.value || !isComplete()) return
    running = new AbortController()
    const { signal } = running
    // Its page stays while the same is tried again.
    const formerProblem = certificate.value
    try {
      if (await setUp(signal)) finished(address())
    } catch (error) {
      if (signal.aborted) return
      errors.general = t('accountWizard.failed', { error: (error as Error).message })
    }
    if (signal.aborted) return
    if (certificate.value === formerProblem) certificate.value = null
    work.value = null
  }

  /** Ends the work, and goes back from a certificate's page. */
  function cancel(): void {
    running.abort()
    work.value = null
    certificate.value = null
  }

  /** Waits for one stage of the work; a cancelled setup goes no further. */
  async function stage<T>(name: Work, signal: AbortSignal, start: () => Promise<T>): Promise<T> {
    signal.throwIfAborted()
    work.value = name
    const cancelled = new Promise<never>((_resolve, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason), { once: true })
    })
    return Promise.race([start(), cancelled])
  }

  async function setUp(signal: AbortSignal): Promise<boolean> {
    let secrets: SubmittedCredentials = {}
    let pairs: ServerPair[]
    if (way.value === 'password') {
      const { incoming, outgoing } = form
      pairs =
        step.value === 'servers'
          ? enteredServers(address(), endpointOf(incoming), endpointOf(outgoing))
          : await stage('finding', signal, () => search(signal))
    } else {
      const chosen = way.value
      const { id, incoming, outgoing } = providerToSignInAt(chosen, address())
      const signedIn = await stage('signingIn', signal, () => signInAt(chosen, id, signal))
      if (!signedIn.ok) {
        errors.general = signedIn.problem
        return false
      }
      secrets = signedIn.credentials
      pairs = [{ provider: id, incoming, outgoing }]
    }

    const base = { ...secrets, email_address: address() }
    const incoming = await firstThatWorks('incoming', pairs, base, signal)
    if (!incoming) return false
    const others = pairs.filter(pair => pair !== incoming.pair)
    const both = await firstThatWorks('outgoing', [incoming.pair, ...others], incoming.credentials, signal)
    return both !== null && save(both.credentials, signal)
  }

  /** Returns the pair whose server let the user in, and the credentials with this side added. */
  async function firstThatWorks(
    side: Side,
    pairs: readonly ServerPair[],
    base: SubmittedCredentials,
    signal: AbortSignal,
  ): Promise<{ pair: ServerPair; credentials: SubmittedCredentials } | null> {
    const failures: {
      endpoint: ServerEndpoint
      failure: ConnectionFailure
      tried: { pair: ServerPair; credentials: SubmittedCredentials }
    }[] = []
    for (const pair of pairs) {
      const endpoint = pair[side]
      const credentials = {
        provider: pair.provider,
        ...base,
        ...credentialsOf(side, endpoint, ...loginAt(side)),
      }
      const result = await stage(side, signal, () => testServer(side, credentials))
      if (result.ok) return { pair, credentials }
      failures.push({ endpoint, failure: result, tried: { pair, credentials } })
      // It was the right server, and another one would only get the same password.
      if (hasAnswered(result)) break
    }
    const worst =
      failures.find(({ failure }) => failure.reason === 'auth-failed') ??
      failures.find(({ failure }) => isCertificateProblem(failure)) ??
      failures[0]
    if (side === 'outgoing' && worst) {
      const isAgreed = await agreesToGoWithoutSending(worst.endpoint, worst.failure)
      signal.throwIfAborted()
      if (isAgreed) return worst.tried
    }
    if (worst) tell(side, worst.endpoint, worst.failure)
    else errors.email = notFound()
    return null
  }

  function loginAt(side: Side): [username: string, password: string] {
    const { incoming, outgoing, signsInTwice, password } = form
    const isOwnForm = step.value === 'servers' && way.value === 'password'
    const username = (isOwnForm && incoming.username.trim()) || address()
    const hasItsOwn = isOwnForm && side === 'outgoing' && signsInTwice
    if (hasItsOwn) return [outgoing.username.trim() || username, outgoing.password]
    return [username, way.value === 'password' ? password : '']
  }

  function tell(side: Side, endpoint: ServerEndpoint, failure: ConnectionFailure): void {
    if (isCertificateProblem(failure)) {
      certificate.value = { side, host: endpoint.host, failure }
    } else if (failure.reason === 'auth-failed' && way.value === 'password' && side === 'incoming') {
      const text = provider.value?.appPassword ? 'accountWizard.appPasswordNeeded' : 'accountWizard.refused'
      errors.password = withServerWords(t(text), failure)
    } else if (failure.reason === 'auth-failed' && side === 'incoming') {
      // The provider has let the user in, so most likely with another address.
      errors.general = withServerWords(t('settings.accounts.wrongAccount', { address: address() }), failure)
    } else if (step.value === 'servers' && way.value === 'password') {
      errors[side] = errorsOf(failure, form[side], form.signsInTwice)
    } else if (!isUnreachable(failure)) {
      errors.general = t('accountWizard.serverSays', { host: endpoint.host, error: failure.error })
    } else if (provider.value === BRIDGE) {
      errors.general = t('settings.accounts.bridge.unreachable')
    } else if (!isOnline.value) {
      errors.general = t('accountWizard.offline')
    } else if (provider.value) {
      errors.general = t('accountWizard.unreachable', { host: endpoint.host })
    } else {
      errors.email = notFound()
    }
  }

  const notFound = () => t('accountWizard.notFound', { domain: domainOf(address()) })

  async function save(credentials: SubmittedCredentials, signal: AbortSignal): Promise<boolean> {
    const account = { name: form.name.trim(), email_address: address() }
    const { saveAccountFromSetup } = window.emailAPI
    const answer = await stage('saving', signal, () => saveAccountFromSetup(account, credentials))
    if (answer.status !== 'needs-confirmation') return fetchMail(answer.accountId)
    const isAgreed = await confirm({
      title: t('accountWizard.existsTitle'),
      message: t('accountWizard.existsMessage', { address: address() }),
      confirmLabel: t('accountWizard.existsUpdate'),
    })
    const { id } = answer.match
    if (!isAgreed) return false
    await stage('saving', signal, () => saveAccountFromSetup(account, credentials, id))
    return fetchMail(id)
  }

  /** The mail comes in the background; the account is set up whatever becomes of that. */
  async function fetchMail(accountId: number): Promise<true> {
    await window.emailAPI.triggerNewAccountSync(address(), accountId).catch(console.error)
    return true
  }

  function search(signal: AbortSignal): Promise<ServerPair[]> {
    return findServers(address(), form.password, async question => !signal.aborted && agree(question))
  }

  function agree({ host, reason }: ConsentQuestion): Promise<boolean> {
    const isPassword = reason === 'credentials'
    return confirm({
      title: t(isPassword ? 'accountWizard.sendPasswordTitle' : 'accountWizard.askHostTitle', { host }),
      message: t(isPassword ? 'accountWizard.sendPasswordMessage' : 'accountWizard.askHostMessage', {
        domain: domainOf(address()),
      }),
      confirmLabel: t(isPassword ? 'accountWizard.sendPassword' : 'accountWizard.askHost'),
      cancelLabel: t('accountWizard.doNot'),
    })
  }

  /** Opens the form for the servers, filled with what is known already. */
  function enterServers(): void {
    clearErrors()
    if (proposedFor !== address()) proposeServers()
    form.way ??= 'password'
    certificate.value = null
    step.value = 'servers'
  }

  function proposeServers(): void {
    proposedFor = address()
    if (!proposedFor.includes('@')) return
    const guesses = { incoming: 'imap', outgoing: 'smtp' }
    for (const side of ['incoming', 'outgoing'] as const) {
      const known = provider.value?.[side]
      const host = `${guesses[side]}.${domainOf(proposedFor)}`
      Object.assign(form[side], emptyServer(side), known ? fieldsOf(known) : { host })
    }
    form.incoming.username = proposedFor
  }

  function backToAddress(): void {
    clearErrors()
    form.way = null
    step.value = 'address'
  }

  /** From the certificate's page to the field with the name of the server. */
  function changeServerName(): void {
    const { side, host } = certificate.value!
    enterServers()
    form[side].host = host
  }

  return {
    form,
    step,
    way,
    provider,
    offers,
    work,
    certificate,
    errors,
    connect,
    cancel,
    enterServers,
    backToAddress,
    changeServerName,
  }
}
