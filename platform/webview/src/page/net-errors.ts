/** The browser names its load errors; their numbers are what callers compare. */
const CODES: Record<string, number> = {
  ERR_IO_PENDING: -1,
  ERR_FAILED: -2,
  ERR_ABORTED: -3,
  ERR_INVALID_ARGUMENT: -4,
  ERR_FILE_NOT_FOUND: -6,
  ERR_TIMED_OUT: -7,
  ERR_ACCESS_DENIED: -10,
  ERR_BLOCKED_BY_CLIENT: -20,
  ERR_NETWORK_CHANGED: -21,
  ERR_BLOCKED_BY_ADMINISTRATOR: -22,
  ERR_BLOCKED_BY_RESPONSE: -27,
  ERR_CONNECTION_CLOSED: -100,
  ERR_CONNECTION_RESET: -101,
  ERR_CONNECTION_REFUSED: -102,
  ERR_CONNECTION_ABORTED: -103,
  ERR_CONNECTION_FAILED: -104,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
  ERR_SSL_PROTOCOL_ERROR: -107,
  ERR_ADDRESS_INVALID: -108,
  ERR_ADDRESS_UNREACHABLE: -109,
  ERR_TUNNEL_CONNECTION_FAILED: -111,
  ERR_CONNECTION_TIMED_OUT: -118,
  ERR_PROXY_CONNECTION_FAILED: -130,
  ERR_NAME_RESOLUTION_FAILED: -137,
  ERR_CERT_COMMON_NAME_INVALID: -200,
  ERR_CERT_DATE_INVALID: -201,
  ERR_CERT_AUTHORITY_INVALID: -202,
  ERR_CERT_REVOKED: -206,
  ERR_CERT_INVALID: -207,
  ERR_INVALID_URL: -300,
  ERR_DISALLOWED_URL_SCHEME: -301,
  ERR_UNKNOWN_URL_SCHEME: -302,
  ERR_TOO_MANY_REDIRECTS: -310,
  ERR_UNSAFE_PORT: -312,
  ERR_INVALID_RESPONSE: -320,
  ERR_INVALID_CHUNKED_ENCODING: -321,
  ERR_EMPTY_RESPONSE: -324,
  ERR_CONTENT_LENGTH_MISMATCH: -354,
  ERR_INCOMPLETE_CHUNKED_ENCODING: -355,
  ERR_HTTP_RESPONSE_CODE_FAILURE: -379,
}

/**
 * #navigate in page.ts does not throw for this number: a load that a newer one has overtaken ends
 * quietly.
 */
export const ABORTED = -3

/**
 * Rejects a page's load. From "net::ERR_TIMED_OUT" it takes the code -7 and the description
 * "ERR_TIMED_OUT", so callers can compare the number and people can read the name.
 */
export class LoadError extends Error {
  override name = 'LoadError'
  readonly code: number
  /** "ERR_…" */
  readonly description: string
  /**
   * The whole address, even where the message holds just its beginning.
   */
  readonly url: string

  constructor(errorText: string, url: string) {
    const { code, description } = loadFailure(errorText)
    // Of an address with 301 characters the message shows 300 and an ellipsis; one with 300 stays
    // whole.
    super(`${description} (${code}) loading ${url.length > 300 ? `${url.slice(0, 300)}…` : url}`)
    this.code = code
    this.description = description
    this.url = url
  }
}

/** From the browser's own text, "net::ERR_…". */
export function loadFailure(errorText: string): { code: number; description: string } {
  const description = errorText.replace(/^net::/, '')
  // A name that the table lacks gets -2, the number of ERR_FAILED, but keeps its own description.
  // By the number alone it cannot be told from a general failure.
  return { code: CODES[description] ?? CODES.ERR_FAILED!, description }
}
