import { computed, reactive, ref, toRefs, watch } from 'vue'
import type { ConnectionTestResult, ServerEndpoint, SubmittedCredentials } from '#main/accounts/channels.ts'
import {
  BRIDGE,
  domainOf,
  providerAt,
  providerOf,
  providerToSignInAt,
  type SignInProvider,
} from '#main/accounts/shared/mailProviders.ts'
import { visibleAddress } from '#main/foundation/addresses/addressHeaders.ts'
import { useBuildOffers } from '#pages/composables/useBuildOffers.ts'
import { useConfirm } from '#pages/composables/useConfirm.ts'
import { useOnlineState } from '#pages/composables/useOnlineState.ts'
import { t } from '#pages/i18n.ts'
import {
  type ConsentQuestion,
  enteredServers,
  findServers,
  isInDomain,
  type MailServers,
  providerBehind,
} from './findServers.ts'
import {
  type ConnectionFailure,
  credentialsOf,
  endpointOf,
  errorsOf,
  hasAnswered,
  isCertificateProblem,
  isUnreachable,
  refusalText,
  type ServerErrors,
  type Side,
  testServer,
  withServerWords,
} from './serverForm.ts'
import { signInAt } from './signIn.ts'
import { useServerEntry } from './useServerEntry.ts'
import { agreesToGoWithoutSending } from './withoutSending.ts'

type SignInWay = 'password' | SignInProvider
/** What the setup is doing, for the user to read. */
type Work = 'finding' | 'signingIn' | 'incoming' | 'outgoing' | 'saving'

/** What Microsoft's servers, and others of its make, answer to a good password. */
const BASIC_SIGN_IN_ENDED = /basic ?auth\w*( is)? ?(disabled|blocked)/i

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
  const { isOnline, isServerDown } = useOnlineState()
  const entry = useServerEntry()
  const form = reactive({
    name: '',
    email: '',
    password: '',
    ...toRefs(entry.servers),
  })
  const step = ref<'address' | 'servers'>('address')
  const work = ref<Work | null>(null)
  const certificate = ref<CertificateProblem | null>(null)
  const errors = reactive<SetupErrors>({ incoming: {}, outgoing: {} })

  const address = () => visibleAddress(form.email)
  const domain = computed(() => domainOf(address()))
  const hasAddress = () => /^[^\s@]+@[^\s@]+\.[^\s@.]+$/.test(address())

  /** The servers that take the mail of the domain that was last asked about. */
  const exchangers = reactive<{ domain?: string; hosts: string[] }>({ hosts: [] })
  const providerFound = computed(
    () =>
      providerOf(address()) ??
      (exchangers.domain === domain.value ? providerBehind(address(), exchangers.hosts) : undefined),
  )
  /** Only the user can know who keeps the mailbox. */
  const mustChoose = computed(() => exchangers.domain === domain.value && !providerFound.value)
  const chosenWay = ref<SignInWay>('password')
  const provider = computed(() =>
    chosenWay.value === 'password' ? providerFound.value : providerToSignInAt(chosenWay.value, address()),
  )
  /** Whose rules for mail programs hold. */
  const keeper = computed(() => (step.value === 'servers' ? providerAt(form.incoming.host) : provider.value))
  const offers = useBuildOffers()
  const way = computed<SignInWay>(() => {
    const { signIn } = provider.value ?? {}
    return step.value === 'address' && signIn && offers.value[signIn] ? signIn : 'password'
  })
  /** The provider takes no password, so there is nothing to try. */
  const isClosed = computed(() => {
    const { rule } = provider.value?.access ?? {}
    return (
      step.value === 'address' && way.value === 'password' && (rule === 'signInOnly' || rule === 'ownApps')
    )
  })

  let running = new AbortController()
  /** The user did not want it to get his password. */
  let refusedHost: string | undefined
  /** Stands in the form because the server that answered named it, and in a stranger's network that can be anybody's. */
  let certifiedHost = ''

  watch([() => form.email, chosenWay], clearErrors)
  watch(domain, () => {
    chosenWay.value = 'password'
  })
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
    if (!hasAddress()) errors.email = t('accountWizard.addressInvalid')
    if (way.value === 'password') {
      if (!form.password) errors.password = t('accountWizard.passwordMissing')
      if (step.value === 'servers') Object.assign(errors, entry.missing())
    }
    return ![
      errors.email,
      errors.password,
      ...Object.values({ ...errors.incoming, ...errors.outgoing }),
    ].some(Boolean)
  }

  /** Finds out who keeps the mailboxes of a domain that is nobody's we know. */
  async function identifyProvider(): Promise<void> {
    if (!hasAddress() || providerFound.value) return
    const asked = domain.value
    const hosts = await window.autodiscover.findMailExchangers(asked)
    Object.assign(exchangers, { domain: asked, hosts })
  }

  async function connect(): Promise<void> {
    if (work.value) return
    running = new AbortController()
    refusedHost = undefined
    const { signal } = running
    // Its page stays while the same is tried again.
    const formerProblem = certificate.value
    const formerWay = way.value
    try {
      await stage('finding', signal, identifyProvider)
      // Whoever has a password in mind sees first that there is another way.
      const isReady = way.value === formerWay && !isClosed.value && isComplete()
      if (isReady && (await setUp(signal))) finished(address())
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
    if (step.value === 'servers' && !(await mayTryCertifiedHost())) return false
    signal.throwIfAborted()
    let secrets: SubmittedCredentials = {}
    const chosen = way.value
    if (chosen !== 'password') {
      const signedIn = await stage('signingIn', signal, () => signInAt(chosen, provider.value!.id, signal))
      if (!signedIn.ok) {
        errors.general = signedIn.problem
        return false
      }
      secrets = signedIn.credentials
    }
    const base = { ...secrets, email_address: address() }
    const incoming = await firstThatWorks('incoming', placesToLook(signal), base, signal)
    if (!incoming) return false
    const both = await firstThatWorks('outgoing', [[incoming.servers]], incoming.credentials, signal)
    return both !== null && save(both.credentials, signal)
  }

  async function mayTryCertifiedHost(): Promise<boolean> {
    const host = certifiedHost
    const isEntered = [form.incoming, form.outgoing].some(server => server.host.trim() === host)
    if (!host || !isEntered || isInDomain(host, domain.value)) return true
    if (await agree({ host, reason: 'credentials' })) {
      certifiedHost = ''
      return true
    }
    errors.general = t('accountWizard.notTried', { host })
    return false
  }

  /** Those of each list are asked at once, and the next list only when none of them has the mailbox. */
  function placesToLook(signal: AbortSignal): Iterable<MailServers[]> | AsyncIterable<MailServers[]> {
    if (step.value === 'servers') {
      return [enteredServers(address(), endpointOf(form.incoming), endpointOf(form.outgoing))]
    }
    if (provider.value) {
      const { id, incoming, outgoing } = provider.value
      return [[{ provider: id, incoming, outgoing }]]
    }
    const agrees = async (question: ConsentQuestion) => !signal.aborted && agree(question)
    return findServers(address(), form.password, exchangers.hosts, agrees)
  }

  /** Returns the servers whose one side let the user in, and the credentials with this side added. */
  async function firstThatWorks(
    side: Side,
    places: Iterable<MailServers[]> | AsyncIterable<MailServers[]>,
    base: SubmittedCredentials,
    signal: AbortSignal,
  ): Promise<{ servers: MailServers; credentials: SubmittedCredentials } | null> {
    const failures: {
      endpoint: ServerEndpoint
      failure: ConnectionFailure
      tried: { servers: MailServers; credentials: SubmittedCredentials }
    }[] = []
    search: for await (const place of places) {
      const candidates = place.flatMap(servers =>
        [servers[side]].flat().map(endpoint => ({ servers, endpoint })),
      )
      const reached = await stage(side === 'incoming' ? 'finding' : side, signal, () =>
        window.autodiscover.reach(candidates.map(({ endpoint }) => endpoint)),
      )
      for (const [i, { servers, endpoint }] of candidates.entries()) {
        const credentials = {
          provider: servers.provider,
          ...base,
          ...credentialsOf(side, endpoint, ...loginAt(side, base.incoming_password)),
        }
        let result: ConnectionTestResult = reached[i]!
        if (result.ok) result = await stage(side, signal, () => testServer(side, credentials))
        if (result.ok) return { servers, credentials }
        failures.push({ endpoint, failure: result, tried: { servers, credentials } })
        // It was the right server, and another one would only get the same password.
        if (!hasAnswered(result)) continue
        if (side === 'incoming') void entry.noteRefusing(address(), endpoint, servers.outgoing)
        break search
      }
    }
    const worst =
      failures.find(({ failure }) => hasAnswered(failure)) ??
      failures.find(({ failure }) => isCertificateProblem(failure)) ??
      failures[0]!
    if (side === 'outgoing') {
      const isAgreed = await agreesToGoWithoutSending(worst.endpoint, worst.failure)
      signal.throwIfAborted()
      if (isAgreed) return worst.tried
    }
    tell(side, worst.endpoint, worst.failure)
    return null
  }

  /** The outgoing server gets the password as the incoming one has taken it. */
  function loginAt(side: Side, password = form.password): [username: string, password: string] {
    const usual = { username: usualLogin(), password: way.value === 'password' ? password : '' }
    return step.value === 'servers' ? entry.loginAt(side, usual) : [usual.username, usual.password]
  }

  const usualLogin = () => (provider.value?.hasShortLogin ? address().replace(/@.*/, '') : address())

  function tell(side: Side, endpoint: ServerEndpoint, failure: ConnectionFailure): void {
    if (isCertificateProblem(failure)) {
      certificate.value = { side, host: endpoint.host, failure }
    } else if (failure.reason === 'auth-failed' && side === 'incoming') {
      tellOfRefusal(failure)
    } else if (step.value === 'servers') {
      errors[side] = errorsOf(failure, form[side], form.signsInTwice)
    } else if (failure.reason === 'security-mismatch') {
      // The app knows what this server speaks, so most likely a web page answers in its place.
      errors.general = t('certificateProblem.adviceNetwork')
    } else if (failure.reason === 'connection-closed') {
      errors.general = t('imapSmtpForm.closed')
    } else if (!isUnreachable(failure)) {
      errors.general = t('accountWizard.serverSays', { host: endpoint.host, error: failure.error })
    } else if (provider.value === BRIDGE) {
      errors.general = t('settings.accounts.bridge.unreachable')
    } else if (!isOnline.value && !isServerDown.value) {
      errors.general = t('accountWizard.offline')
    } else if (provider.value) {
      errors.general = t('accountWizard.unreachable', { host: endpoint.host })
    } else if (refusedHost) {
      errors.general = t('accountWizard.notTried', { host: refusedHost })
    } else {
      errors.email = t('accountWizard.notFound', { domain: domain.value })
    }
  }

  function tellOfRefusal(failure: ConnectionFailure): void {
    if (way.value !== 'password') {
      // The provider has let the user in, so most likely with another address.
      errors.general = withServerWords(t('settings.accounts.wrongAccount', { address: address() }), failure)
    } else if (keeper.value?.access?.rule === 'signInOnly' || BASIC_SIGN_IN_ENDED.test(failure.error)) {
      // The first page has the way in, or says that there is none.
      backToAddress()
      chosenWay.value = 'microsoft'
    } else {
      errors.password = refusalText(keeper.value, failure, t('accountWizard.refused'), address())
    }
  }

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

  async function agree({ host, reason }: ConsentQuestion): Promise<boolean> {
    const isPassword = reason === 'credentials'
    const isAgreed = await confirm({
      title: t(isPassword ? 'accountWizard.sendPasswordTitle' : 'accountWizard.askHostTitle', { host }),
      message: t(isPassword ? 'accountWizard.sendPasswordMessage' : 'accountWizard.askHostMessage', {
        domain: domain.value,
      }),
      confirmLabel: t(isPassword ? 'accountWizard.sendPassword' : 'accountWizard.askHost'),
      cancelLabel: t('accountWizard.doNot'),
      // Whoever presses Enter once more has not read it.
      variant: 'final',
    })
    if (isPassword && !isAgreed) refusedHost = host
    return isAgreed
  }

  /** Opens the form for the servers, filled with what is known already. */
  function enterServers(): void {
    clearErrors()
    entry.propose(address(), usualLogin(), provider.value)
    certificate.value = null
    step.value = 'servers'
  }

  function backToAddress(): void {
    clearErrors()
    step.value = 'address'
  }

  /**
   * From the certificate's page to the field with the name of the server. Many hosters have certificates for their own
   * names alone, which then stand there in place of those that were only guessed.
   */
  function changeServerName(): void {
    const { side, host, failure } = certificate.value!
    const wasGuessed = step.value === 'address' && !provider.value
    const certified = wasGuessed && failure.certificateNames?.find(name => !name.startsWith('*'))
    enterServers()
    certifiedHost = certified || ''
    form[side].host = certified || host
    if (certified && side === 'incoming') form.outgoing.host = certified
  }

  return {
    form,
    step,
    way,
    chosenWay,
    mustChoose,
    keeper,
    isClosed,
    work,
    certificate,
    errors,
    identifyProvider,
    connect,
    cancel,
    enterServers,
    backToAddress,
    changeServerName,
  }
}
