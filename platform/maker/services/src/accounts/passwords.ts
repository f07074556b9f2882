import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto'
import { promisify } from 'node:util'

const derive = promisify<string, string, number, Buffer>(scrypt)
const HASH_BYTES = 32

/** What is kept of a password: its salt and its hash. */
export async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(16).toString('hex')
  return `${salt}:${(await derive(password, salt, HASH_BYTES)).toString('hex')}`
}

/** Takes as long for an account without a password. */
export async function isPassword(password: string, kept = `:${'0'.repeat(2 * HASH_BYTES)}`): Promise<boolean> {
  const [salt = '', hash = ''] = kept.split(':')
  const isSame = timingSafeEqual(await derive(password, salt, HASH_BYTES), Buffer.from(hash, 'hex'))
  return isSame && salt !== ''
}
