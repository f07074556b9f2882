import { z } from 'zod'
import { type Call, Refusal } from './server.ts'

/** Any text that a form may hold. */
export const text = z.string().max(1000)

/** The fields of a request; a refusal when one is missing or wrong. */
export async function read<S extends z.ZodRawShape>(call: Call, shape: S): Promise<z.output<z.ZodObject<S>>> {
  const { data } = z.object(shape).safeParse(await call.json())
  if (!data) throw new Refusal(400, '请求参数不正确。')
  return data
}
