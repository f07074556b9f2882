import type { Translate } from '@kestrove-ai/kvr-client'
import { createContext, useContext } from 'react'
import type { Texts as KnownTexts } from './texts/en.ts'

/** The texts of the conversation, for components too deep in it to be handed them. */
export const Texts = createContext<Translate<KnownTexts>>((key) => key)
export const useTexts = (): Translate<KnownTexts> => useContext(Texts)
