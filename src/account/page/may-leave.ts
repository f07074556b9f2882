import { isRecord } from '../../common/records.ts'
import { type AccountLeaving, DESKTOP_SIGN_OUT_PATH } from '../sign-in-contract.ts'

/** Whether nothing would be lost, or the user wants to leave all the same. Nobody is kept by a question that fails. */
export async function mayLeave(by?: AccountLeaving): Promise<boolean> {
  try {
    const response = await fetch(DESKTOP_SIGN_OUT_PATH, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ by }),
    })
    const answer: unknown = await response.json()
    return !(response.ok && isRecord(answer) && answer.allowed === false)
  } catch {
    return true
  }
}
