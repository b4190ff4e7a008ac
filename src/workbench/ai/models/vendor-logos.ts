// The logos of model vendors, by the vendor's id. Some vendors get the logo of their models, which are better
// known than they are.

import ai21 from '@lobehub/icons-static-svg/icons/ai21.svg?url'
import arcee from '@lobehub/icons-static-svg/icons/arcee-color.svg?url'
import baidu from '@lobehub/icons-static-svg/icons/baidu-color.svg?url'
import bytedance from '@lobehub/icons-static-svg/icons/bytedance-color.svg?url'
import claude from '@lobehub/icons-static-svg/icons/claude-color.svg?url'
import cohere from '@lobehub/icons-static-svg/icons/cohere-color.svg?url'
import deepseek from '@lobehub/icons-static-svg/icons/deepseek-color.svg?url'
import fireworks from '@lobehub/icons-static-svg/icons/fireworks-color.svg?url'
import gemini from '@lobehub/icons-static-svg/icons/gemini-color.svg?url'
import hunyuan from '@lobehub/icons-static-svg/icons/hunyuan-color.svg?url'
import ibm from '@lobehub/icons-static-svg/icons/ibm.svg?url'
import inception from '@lobehub/icons-static-svg/icons/inception.svg?url'
import inflection from '@lobehub/icons-static-svg/icons/inflection.svg?url'
import kimi from '@lobehub/icons-static-svg/icons/kimi-color.svg?url'
import kwaipilot from '@lobehub/icons-static-svg/icons/kwaipilot-color.svg?url'
import liquid from '@lobehub/icons-static-svg/icons/liquid.svg?url'
import lmstudio from '@lobehub/icons-static-svg/icons/lmstudio.svg?url'
import longcat from '@lobehub/icons-static-svg/icons/longcat-color.svg?url'
import meta from '@lobehub/icons-static-svg/icons/meta-color.svg?url'
import microsoft from '@lobehub/icons-static-svg/icons/microsoft-color.svg?url'
import minimax from '@lobehub/icons-static-svg/icons/minimax-color.svg?url'
import mistral from '@lobehub/icons-static-svg/icons/mistral-color.svg?url'
import morph from '@lobehub/icons-static-svg/icons/morph-color.svg?url'
import nova from '@lobehub/icons-static-svg/icons/nova-color.svg?url'
import nvidia from '@lobehub/icons-static-svg/icons/nvidia-color.svg?url'
import ollama from '@lobehub/icons-static-svg/icons/ollama.svg?url'
import openai from '@lobehub/icons-static-svg/icons/openai.svg?url'
import openrouter from '@lobehub/icons-static-svg/icons/openrouter.svg?url'
import perplexity from '@lobehub/icons-static-svg/icons/perplexity-color.svg?url'
import poolside from '@lobehub/icons-static-svg/icons/poolside-color.svg?url'
import qwen from '@lobehub/icons-static-svg/icons/qwen-color.svg?url'
import reka from '@lobehub/icons-static-svg/icons/reka.svg?url'
import relace from '@lobehub/icons-static-svg/icons/relace.svg?url'
import sakana from '@lobehub/icons-static-svg/icons/sakana-color.svg?url'
import stepfun from '@lobehub/icons-static-svg/icons/stepfun-color.svg?url'
import upstage from '@lobehub/icons-static-svg/icons/upstage-color.svg?url'
import xai from '@lobehub/icons-static-svg/icons/xai.svg?url'
import xiaomimimo from '@lobehub/icons-static-svg/icons/xiaomimimo.svg?url'
import zhipu from '@lobehub/icons-static-svg/icons/zhipu-color.svg?url'

/**
 * Logos that keep their own colours. The keys are vendor ids, quoted where they hold a hyphen, and
 * the shorthand entries are those where the id equals the import's name. This table is asked
 * before PLAIN, so an id entered in both would get its coloured logo.
 */
const COLOURED: Readonly<Record<string, string>> = {
  anthropic: claude,
  google: gemini,
  'meta-llama': meta,
  mistralai: mistral,
  deepseek,
  qwen,
  moonshotai: kimi,
  'z-ai': zhipu,
  nvidia,
  minimax,
  cohere,
  perplexity,
  microsoft,
  amazon: nova,
  baidu,
  bytedance,
  tencent: hunyuan,
  stepfun,
  sakana,
  upstage,
  'arcee-ai': arcee,
  poolside,
  kwaipilot,
  fireworks,
  meituan: longcat,
  morph,
  'bytedance-seed': bytedance,
}

/** Logos of one colour, drawn in that of the text beside them. */
const PLAIN: Readonly<Record<string, string>> = {
  openai,
  'x-ai': xai,
  ai21,
  inflection,
  liquid,
  xiaomi: xiaomimimo,
  'ibm-granite': ibm,
  inception,
  rekaai: reka,
  relace,
  openrouter,
  ollama,
  lmstudio,
}

/**
 * What VendorMark needs to draw a logo: where the image is, and which of two ways to draw it.
 */
export interface VendorLogo {
  /**
   * A URL, not SVG markup, because the imports end in "?url". It therefore fits both the src of an
   * image and a CSS url().
   */
  readonly address: string
  /**
   * True makes VendorMark use the image as a mask over the current text colour; an img element
   * would not take on that colour. False shows the image as it is.
   */
  readonly isPlain: boolean
}

/**
 * Looks for an exact, case-sensitive id: "google" gives the gemini logo with isPlain false, "x-ai"
 * gives the xai logo with isPlain true, and "Google" gives nothing.
 */
export function vendorLogo(vendor: string): VendorLogo | undefined {
  // Object.hasOwn keeps inherited properties out: with a plain index, a vendor called
  // "constructor" would find a function of Object.prototype instead of an address. It also
  // justifies the non-null assertion, since the key is known to exist.
  if (Object.hasOwn(COLOURED, vendor)) return { address: COLOURED[vendor]!, isPlain: false }
  if (Object.hasOwn(PLAIN, vendor)) return { address: PLAIN[vendor]!, isPlain: true }
  // Without a logo, VendorMark falls back to a general icon or to a monogram of the vendor's name.
  return undefined
}
