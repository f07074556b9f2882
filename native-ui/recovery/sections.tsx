/*
 * Draws the sections of the recovery page from its state and texts. They hold no state of their
 * own: each choice is a Control that puts its action, id and name into an address, and the outcome
 * comes back as new props. The ids and tokens are handed back just as the state gave them. A
 * section whose data is missing draws nothing, and a button is left out where the state doesn't
 * offer its action. RecoverySections groups the regular ones, while the page places the others
 * itself.
 */
import type { ReactNode } from 'react'
import type {
  DesktopStartupRecoveryBundle,
  DesktopStartupRecoveryConfirmation,
  DesktopStartupRecoveryPageState as PageState,
} from '../../src/recovery/recovery-page-contract.ts'
import { Control } from './control.tsx'
import type { Texts } from './texts.ts'

interface SectionProps {
  state: PageState
  texts: Texts
}

/** The ways out of a failed start, those that help most often first. */
export function RecoverySections(props: SectionProps) {
  const { state, texts } = props
  // The sections get all props and decide for themselves whether they have something to show. Only
  // the manual configuration is decided here.
  return (
    <>
      <InstallSection {...props} />
      <BundlesSection {...props} />
      <ProfilesSection {...props} />
      {state.configurationAvailable && (
        <Section title={texts.manualConfiguration} description={texts.manualConfigurationBody}>
          <div className="controls">
            <Control action="open-settings-document">{texts.openSettingsDocument}</Control>
            <Control action="open-profile-patch">{texts.openProfilePatch}</Control>
            <Control action="open-profile-manifest">{texts.openProfileManifest}</Control>
            <Control action="open-profile-directory">{texts.openProfileDirectory}</Control>
          </div>
        </Section>
      )}
      <ToolsSection {...props} />
    </>
  )
}

/** What is most likely to help, beside the error: without the plugin that it speaks of, or as it last went well. */
export function Remedies({ state, texts }: SectionProps) {
  const { snapshot, suspects, profileActionToken } = state
  // Only suspects found in the snapshot are listed: with bundles a and b and suspects b and x,
  // just b appears. Without a snapshot there are none.
  const suspected = snapshot?.bundles.filter(({ packageName }) => suspects.includes(packageName)) ?? []
  // The token goes along as the id of the action, so without it the button isn't offered.
  const canRestore = state.rollbackLastKnownGoodAvailable && profileActionToken !== undefined
  return (
    <>
      {suspected.length > 0 && (
        <>
          <h3>{texts.suspects}</h3>
          <BundleList bundles={suspected} texts={texts} />
        </>
      )}
      {canRestore && (
        <div className="controls">
          <Control action="rollback-last-known-good" id={profileActionToken} variant="default">
            {texts.restoreLastSuccessful}
          </Control>
        </div>
      )}
    </>
  )
}

/** Takes the place of everything else until it is answered. */
export function Confirmation({
  confirmation: { kind, preview },
  state,
  texts,
}: SectionProps & { confirmation: DesktopStartupRecoveryConfirmation }) {
  // The kind selects the title and body here, the label of the button and the confirm action. A
  // new kind needs a text in both places and an action of that name.
  const { title, body } = texts.confirmation[kind]
  // Only adds a note. The buttons can be used while the diagnostics are being saved.
  const waitsForDiagnostics = kind !== 'disable' && state.diagnostics.status === 'saving'
  // The section itself is marked as the next place and can take the focus, so the keyboard lands
  // on the question and not on one of its answers. Cancelling sends "home", and confirming sends
  // the id of the preview, not that of the bundle or install.
  return (
    <section className="confirmation" tabIndex={-1} data-next>
      <h2>{title}</h2>
      <strong>{'packageVersion' in preview ? nameOf(preview) : preview.packageName}</strong>
      <p>{body}</p>
      {waitsForDiagnostics && <p role="status">{texts.savingDiagnostics}</p>}
      <div className="controls">
        <Control action="home">{texts.cancel}</Control>
        <Control
          action={`confirm-${kind}`}
          id={preview.previewId}
          variant={kind === 'disable' ? 'destructive' : 'default'}
        >
          {texts[kind]}
        </Control>
      </div>
    </section>
  )
}

/** Above everything that concerns one profile, and none of which would help. */
export function HomeFilesSection({ state: { homeFiles }, texts }: SectionProps) {
  // Covers both a missing list and an empty one.
  if (!homeFiles?.length) return null
  const { title, body, button } = texts.homeFiles
  // The file's name is the key of its row and also what is sent, so names must not repeat. The
  // buttons all read the same, which is why their labels for assistive technology add the name.
  return (
    <Section title={title} description={body}>
      <ul>
        {homeFiles.map((name) => (
          <li key={name}>
            <div>
              <span>{name}</span>
            </div>
            <Control action="set-file-aside" name={name} aria-label={`${button}: ${name}`}>
              {button}
            </Control>
          </li>
        ))}
      </ul>
    </Section>
  )
}

function InstallSection({ state: { snapshot }, texts }: SectionProps) {
  const install = snapshot?.pendingInstall
  // There may be no snapshot, or one without an install that is pending.
  if (!install) return null
  const { recoveryId, rollbackAvailable, retryAvailable } = install
  // Both buttons send the same recoveryId and only ask for a preview. The step itself is confirmed
  // in Confirmation. If neither is available, the description still shows.
  return (
    <Section title={texts.recentInstall} description={nameOf(install)}>
      <p>{texts.rollbackBody}</p>
      {retryAvailable && <p>{texts.retryBody}</p>}
      <div className="controls">
        {rollbackAvailable && (
          <Control action="preview-rollback" id={recoveryId} variant="default">
            {texts.rollback}
          </Control>
        )}
        {retryAvailable && (
          <Control action="preview-retry" id={recoveryId}>
            {texts.retry}
          </Control>
        )}
      </div>
    </Section>
  )
}

function BundlesSection({ state: { snapshot, suspects }, texts }: SectionProps) {
  if (!snapshot) return null
  // Suspects are left out because Remedies lists them beside the error. The page shows both lists
  // under the same condition, so each bundle appears in one of them: of a, b and c with suspect b,
  // a and c stand here.
  return (
    <Section title={texts.plugins} description={texts.pluginsBody}>
      <BundleList
        bundles={snapshot.bundles.filter(({ packageName }) => !suspects.includes(packageName))}
        texts={texts}
      />
    </Section>
  )
}

function BundleList({ bundles, texts }: { bundles: readonly DesktopStartupRecoveryBundle[]; texts: Texts }) {
  // An owner other than "core" or "managed" is called external. The badge follows the status and
  // the button follows the action, so neither is derived from the other.
  return (
    <ul>
      {bundles.map(({ bundleId, packageName, owner, status, action }) => (
        <li key={bundleId}>
          <div>
            <span title={packageName}>{packageName}</span>
            <small>{owner === 'core' || owner === 'managed' ? texts[owner] : texts.external}</small>
          </div>
          {status === 'disabled' && <span className="badge">{texts.disabled}</span>}
          {action === 'disable' && (
            <Control
              action="preview-disable"
              id={bundleId}
              variant="destructive"
              aria-label={`${texts.disable}: ${packageName}`}
            >
              {texts.disable}
            </Control>
          )}
        </li>
      ))}
    </ul>
  )
}

function ProfilesSection({ state, texts }: SectionProps) {
  const { profiles, profileActionToken } = state
  // Without a list of profiles the button for creating one is gone too, as it is part of this
  // section.
  if (!profiles) return null
  // The token is the same in each row, and the name tells which profile is meant. The current
  // profile has a badge instead of a button, and one that can't be selected shows its name alone.
  return (
    <Section title={texts.profiles} description={texts.profilesBody}>
      <ul>
        {profiles.map(({ name, current, selectable }) => (
          <li key={name}>
            <div>
              <span title={name}>{name}</span>
            </div>
            {current && <span className="badge">{texts.currentProfile}</span>}
            {!current && selectable && profileActionToken !== undefined && (
              <Control
                action="switch-profile"
                id={profileActionToken}
                name={name}
                aria-label={`${texts.switchProfile}: ${name}`}
              >
                {texts.switchProfile}
              </Control>
            )}
          </li>
        ))}
      </ul>
      {state.profileCreatorAvailable && (
        <div className="controls">
          <Control action="open-profile-creator">{texts.addProfile}</Control>
        </div>
      )}
    </Section>
  )
}

function ToolsSection({ state, texts }: SectionProps) {
  const { diagnostics } = state
  // A status without an entry here gives undefined, and Section then leaves the description out.
  const descriptions = {
    saving: texts.savingDiagnostics,
    saved: texts.diagnosticsSaved,
    failed: texts.diagnosticsFailed,
  }
  // Once saved, the filename appears and the button shows the diagnostics instead of exporting
  // them. After a failure it still exports, so the user can try again.
  return (
    <Section title={texts.diagnostics} description={descriptions[diagnostics.status]}>
      {diagnostics.status === 'saved' && <code>{diagnostics.filename}</code>}
      <p>{texts.privacy}</p>
      <div className="controls">
        <Control action={diagnostics.status === 'saved' ? 'show-diagnostics' : 'export-diagnostics'}>
          {diagnostics.status === 'saved' ? texts.showDiagnostics : texts.saveDiagnostics}
        </Control>
        {state.terminalAvailable && <Control action="open-terminal">{texts.openTerminal}</Control>}
      </div>
    </Section>
  )
}

function Section({ title, description, children }: { title: string; description?: string; children: ReactNode }) {
  // A missing description leaves no empty paragraph behind.
  return (
    <section>
      <h2>{title}</h2>
      {description && <p>{description}</p>}
      {children}
    </section>
  )
}

function nameOf({ packageName, packageVersion }: { packageName: string; packageVersion: string }): string {
  return `${packageName}@${packageVersion}`
}
