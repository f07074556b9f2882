/** The host's own variables begin with this. */
export const KVR_ENV_PREFIX = 'KVR_'

/** Matches the name of a variable that holds a credential. */
export const SENSITIVE_ENV_PATTERN =
  /TOKEN(?!IZER)|SECRET|PASSWORD|PASSWD|PASSPHRASE|CREDENTIAL|API_?KEY|ACCESS_?KEY|PRIVATE_?KEY|_(KEY|AUTH|PASS|PAT)$/i

/** Handed from one process to exactly one other: whoever inherits them by accident acts on a foreign transaction. */
const HAND_OFFS = ['KVR_DESKTOP_DEFAULT_PROFILE', 'KVR_DESKTOP_INSTALL_RECOVERY_STATE_PATH']

/** What a child may inherit: the environment without credentials and without hand-offs. */
export function scrubbedParentEnv(
  environment: Readonly<Record<string, string | undefined>> = process.env,
): Record<string, string> {
  return Object.fromEntries(
    Object.entries(environment).filter(
      (entry): entry is [string, string] =>
        entry[1] !== undefined && !SENSITIVE_ENV_PATTERN.test(entry[0]) && !HAND_OFFS.includes(entry[0].toUpperCase()),
    ),
  )
}
