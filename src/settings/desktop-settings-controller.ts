import type { DesktopMarketProvider, DesktopMarketSnapshot } from '../profiles/composition/market-provider-contract.ts'
import type { DesktopProfileSummary } from '../profiles/profile-manager.ts'
import type { DesktopProfileService } from '../profiles/profile-service.ts'
import type {
  DesktopActionAcceptance,
  DesktopRestartAcceptance,
  DesktopRollbackAcceptance,
  DesktopSettingsView,
} from './desktop-settings-contract.ts'

declare module '@kestrove-ai/ravlin' {
  interface Services {
    /** Absent when the host runs without the desktop. */
    desktopSettingsController: DesktopSettingsController
  }
}

/** What the launcher lets the settings page do. */
export interface DesktopSettingsBootstrap {
  profiles: Pick<DesktopProfileService, 'current' | 'list' | 'create' | 'canDelete' | 'delete'>
  /** Records the choice for the next start, or refuses it. */
  persistProfileSelection(name: string): void | Promise<void>
  readMarket(): DesktopMarketSnapshot
  selectMarket(provider: DesktopMarketProvider): Promise<unknown>
  /** Answers whether the user lets what runs at the moment end. */
  mayRestart?(): Promise<boolean>
  /** Several calls within one turn of the event loop lead to one restart. */
  scheduleRestart(): void
  openTerminal(): void
  /** Settles when the user has the archive, or didn't want it. */
  exportDiagnostics(): Promise<void>
  openProfileCreator(): void
  /** Refuses at once when there is nothing to go back to. */
  prepareProfileRollback(): DesktopSettingsOperation<DesktopRollbackAcceptance>
}

export interface DesktopSettingsOperation<Response = DesktopRestartAcceptance> {
  readonly response: Response
  /** To be run once the page has its answer: it ends this page. */
  readonly afterResponse?: () => unknown
}

const ACCEPTED: DesktopActionAcceptance = Object.freeze({ accepted: true })

/** What the settings page can see and do. Whatever it chooses counts from the next start on. */
export class DesktopSettingsController {
  readonly #bootstrap: DesktopSettingsBootstrap
  readonly #effectiveMarket: DesktopMarketProvider

  constructor(bootstrap: DesktopSettingsBootstrap) {
    this.#bootstrap = bootstrap
    this.#effectiveMarket = bootstrap.readMarket().effective
  }

  read(): DesktopSettingsView {
    const { profiles, readMarket } = this.#bootstrap
    const { requested, legacyDefaulted } = readMarket()
    const listed = profiles.list().map((profile) => {
      const { name, exists, webCapable } = profile
      const deletable = profiles.canDelete(name)
      return Object.freeze({ name, exists, webCapable, selectable: isSelectable(profile), deletable })
    })
    return Object.freeze({
      current: profiles.current.name,
      profiles: Object.freeze(listed),
      market: Object.freeze({ requested, effective: this.#effectiveMarket, legacyDefaulted }),
    })
  }

  /** The new profile is there to be chosen, no more. */
  createProfile(name: string): DesktopSettingsView {
    this.#bootstrap.profiles.create(name)
    return this.read()
  }

  async deleteProfile(name: string): Promise<DesktopSettingsView> {
    await this.#bootstrap.profiles.delete(name)
    return this.read()
  }

  async selectProfile(name: string): Promise<DesktopSettingsOperation> {
    const { profiles, persistProfileSelection } = this.#bootstrap
    if (name === profiles.current.name) return this.#accepted(false)
    if (!profiles.list().some((profile) => profile.name === name && isSelectable(profile))) {
      throw new Error(`kvr-plugin-desktop: profile ${JSON.stringify(name)} is not selectable`)
    }
    if (!(await this.#mayRestart())) return this.#accepted(false)
    await persistProfileSelection(name)
    return this.#accepted(true)
  }

  async selectMarket(provider: DesktopMarketProvider): Promise<DesktopSettingsOperation> {
    const restartRequired = provider !== this.#effectiveMarket
    if (restartRequired && !(await this.#mayRestart())) return this.#accepted(false)
    await this.#bootstrap.selectMarket(provider)
    return this.#accepted(restartRequired)
  }

  openTerminal(): DesktopActionAcceptance {
    this.#bootstrap.openTerminal()
    return ACCEPTED
  }

  async exportDiagnostics(): Promise<DesktopActionAcceptance> {
    await this.#bootstrap.exportDiagnostics()
    return ACCEPTED
  }

  openProfileCreator(): DesktopActionAcceptance {
    this.#bootstrap.openProfileCreator()
    return ACCEPTED
  }

  /** Back to the profile that started well last, as it was then. */
  rollbackProfile(): DesktopSettingsOperation<DesktopRollbackAcceptance> {
    return this.#bootstrap.prepareProfileRollback()
  }

  async #mayRestart(): Promise<boolean> {
    return (await this.#bootstrap.mayRestart?.()) ?? true
  }

  #accepted(restartRequired: boolean): DesktopSettingsOperation {
    const response = Object.freeze({ accepted: true, restartRequired })
    return Object.freeze(
      restartRequired ? { response, afterResponse: () => this.#bootstrap.scheduleRestart() } : { response },
    )
  }
}

function isSelectable({ webCapable, problem }: DesktopProfileSummary): boolean {
  return webCapable && problem === undefined
}
