// A whole number as servers send it. z.int() stops at 2^53, but the remaining time of a Redis key or a
// store size may be any signed 64-bit number, and one such value must not spoil a whole answer.

import { z } from 'zod'

export const wholeNumber = z.number().refine(Number.isInteger, 'Expected a whole number')
