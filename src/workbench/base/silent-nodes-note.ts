/** Says which nodes of a cluster do not answer, and that their keys are not `done`, such as "listed". */
export function silentNodesNote(silentNodes: readonly string[], done: string): string {
  return silentNodes.length === 1
    ? `${silentNodes[0]} does not answer. Its keys are not ${done}.`
    : `${silentNodes.join(', ')} do not answer. Their keys are not ${done}.`
}
