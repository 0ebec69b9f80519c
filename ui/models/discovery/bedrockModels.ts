/*
 * Lists the Amazon Bedrock models of one region by joining two answers: the foundation models and
 * the inference profiles. Both are requested at once with the same kind of headers, then read
 * together, because a profile names its models by ARN only and takes name and abilities from the
 * foundation list. Reading needs no network, so it works on any pair of answers. A failed request
 * is logged and thrown on, while missing credentials or an unusable region give an empty list.
 */
import type { ProviderCredentials, ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'
import type { ListedModel } from './listedModel.ts'
import type { ModelListRequest } from './modelListRequest.ts'
import { logError } from '#ui/core/log/log.ts'
import { labelOf, listIn, recordIn, textIn, textsIn } from './listedModel.ts'
import { bearer, requestJson } from './modelListRequest.ts'

/** Signs the request with the access keys, unless the vendor is used with an API key. */
async function signedHeaders(
  address: string,
  { authMode, apiKey, accessKeyId, secretAccessKey, sessionToken, region }: ProviderCredentials,
): Promise<Record<string, string>> {
  if (authMode === 'apiKey')
    return bearer(apiKey)
  const { AwsV4Signer } = await import('aws4fetch')
  const { headers } = await new AwsV4Signer({
    url: address,
    method: 'GET',
    accessKeyId: accessKeyId ?? '',
    secretAccessKey: secretAccessKey ?? '',
    sessionToken: sessionToken || undefined,
    region: region ?? undefined,
    service: 'bedrock',
  }).sign()
  // The host follows from the address when the request is sent, so it is not handed on as a
  // header.
  headers.delete('host')
  return Object.fromEntries(headers)
}

const isActive = (model: ListedModel) => recordIn(model, 'modelLifecycle').status === 'ACTIVE'

/**
 * Returns a list of one entry, or of none without an id, so that callers can flatten it. A model
 * that names no outputs counts as text; one that names only `EMBEDDING` does not.
 */
function toEntry(id: string | undefined, label: string, model: ListedModel): ProviderModelEntry[] {
  const inputs = textsIn(model.inputModalities)
  const outputs = textsIn(model.outputModalities)
  return id
    ? [{
        id,
        label,
        status: 'available',
        purpose: {
          text: Array.isArray(model.outputModalities) ? outputs.includes('TEXT') : true,
          streaming: model.responseStreamingSupported === true,
          vision: inputs.includes('IMAGE'),
          embedding: outputs.includes('EMBEDDING'),
          image: outputs.includes('IMAGE'),
          tools: false,
          coding: false,
          thinking: false,
        },
      }]
    : []
}

export function readBedrockModels(foundationAnswer: unknown, profilesAnswer: unknown): ProviderModelEntry[] {
  const models = (listIn(foundationAnswer, 'modelSummaries') ?? []).filter(model => !textsIn(model.outputModalities).includes('VIDEO'))
  // Keyed by the last part of the ARN, as the region before it may differ: a profile's
  // `arn:aws:bedrock:us-west-2::foundation-model/a` finds the model listed under `us-east-1`.
  const byArn = new Map(models.map(model => [textIn(model, 'modelArn')?.split('/').at(-1) ?? textIn(model, 'modelId'), model]))
  const profiles = (listIn(profilesAnswer, 'inferenceProfileSummaries') ?? []).filter(profile => profile.status === 'ACTIVE' && profile.type !== 'APPLICATION')
  const ofProfiles = profiles.flatMap((profile) => {
    // The first model that is known describes the whole profile; a profile without one is dropped,
    // which also removes those for videos.
    const model = (listIn(profile, 'models') ?? []).map(({ modelArn }) => byArn.get(String(modelArn).split('/').at(-1))).find(known => known !== undefined)
    const id = textIn(profile, 'inferenceProfileId')
    return model ? toEntry(id, labelOf(model, ['modelName'], textIn(profile, 'inferenceProfileName') ?? id ?? ''), model) : []
  })
  const onDemand = models.filter(model => isActive(model) && textsIn(model.inferenceTypesSupported).includes('ON_DEMAND'))
  return [...ofProfiles, ...onDemand.flatMap(model => toEntry(textIn(model, 'modelId'), labelOf(model, ['modelName'], textIn(model, 'modelId') ?? ''), model))]
}

export async function fetchAmazonBedrockModels(
  { credentials, signal, fetchFn, endpoint }: Pick<ModelListRequest, 'credentials' | 'signal' | 'fetchFn'> & { endpoint?: string },
): Promise<ProviderModelEntry[]> {
  const region = credentials?.region?.trim()
  // The region becomes part of the host name, so anything but lower-case letters, digits and
  // hyphens ends here, before a request.
  if (!credentials || !region || !/^[a-z0-9-]+$/.test(region))
    return []
  const base = (endpoint || `https://bedrock.${region}.amazonaws.com`).replace(/\/+$/, '')
  const request = async (path: string) => {
    // The signature covers the whole address with its query, so the address signed and the one
    // requested must be the same string.
    const address = `${base}/${path}`
    return requestJson(address, { headers: await signedHeaders(address, { ...credentials, region }), signal, fetchFn })
  }
  try {
    const [models, profiles] = await Promise.all([request('foundation-models'), request('inference-profiles?type=SYSTEM_DEFINED&maxResults=1000')])
    return readBedrockModels(models, profiles)
  }
  catch (error) {
    logError('Error fetching models from Amazon Bedrock', error)
    throw error
  }
}
