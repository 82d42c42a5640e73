/**
 * The service's fixed sentences about built-in vendors that have moved to their plugins. The interface recognizes each
 * by its exact text and shows it in the person's language.
 */
export const DOUBAO_RETIRED_PROVIDER =
  'Doubao audio now runs through its plugin. Choose a Doubao plugin model; the built-in provider is no longer available.'
export const DOUBAO_RETIRED_RETRY =
  'This built-in Doubao audio task cannot be resumed. Check its result and billing in Volcengine before starting a new generation with the plugin.'
export const ELEVENLABS_RETIRED_PROVIDER =
  'ElevenLabs now runs through its plugin. Choose an ElevenLabs plugin model; the built-in provider is no longer available.'
export const ELEVENLABS_RETIRED_RETRY =
  'This built-in ElevenLabs task cannot be resumed. Check its result and billing in ElevenLabs before starting a new generation with the plugin.'
export const MINIMAX_RETIRED_PROVIDER =
  'MiniMax now runs through its plugin. Choose a MiniMax plugin model; the built-in provider is no longer available.'
export const MINIMAX_RETIRED_RETRY =
  'This built-in MiniMax task cannot be resumed. Check its status in MiniMax before starting a new generation with the MiniMax plugin.'
export const SEEDANCE_RETIRED_PROVIDER =
  'Seedream and Seedance now run through their plugin. Choose a Seedream or Seedance plugin model; the built-in provider is no longer available.'
export const SEEDANCE_RETIRED_RETRY =
  'This built-in Seedream or Seedance task cannot be resumed. Check its result and billing in Ark or BytePlus before starting a new generation with the plugin.'
export const MODEL3D_RETIRED_PROVIDER =
  'This 3D provider now runs through its plugin. Choose a plugin model; the built-in provider is no longer available.'
