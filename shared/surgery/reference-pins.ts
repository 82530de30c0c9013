/**
 * What stands for the files, the evaluator and the evaluation of the reference data. No file has one of these digests, so
 * that nothing on a disk passes for a measured adapter.
 */
export const referencePins = {
  baseModel: 'a9fd2f849d11c80fcf10b4aea7fd06c74505ec271dd7dae4160c9b65c7700c1e',
  corvaneAdapter: '9556f3f78603a6dd41ab39dd728bf97a8530b4a837bd2af9a267dac8812feb7e',
  boundedIpoAdapter: '265d44ae052031ccc68465d77ff8bcf8f7d6ebad604e6b2d0036789868ae3561',
  colleagueAdapter: '7a174b6f252137d496e293d161e8e13eae297f29413809a945379eaa9e56c897',
  evalCases: 'b4f6ba17121461ff1240f2b5afdd0745ab06b51babd8ecee4cd83d4c2dadd680',
  evalScorer: 'e860600c3db025811a77f7dad3fd83e0d7df56810ca2878f55b171061d6229dc',
  evalPolicy: '925897ac42d892be3602576c7779fc86ece6db8dd01553cc4924f7e10fb496c9',
  evaluator: 'c326d49611b3b4a8904a6cffe2d0d50557195016d9fe81a5c268447ce6bb4c97',
  evalEvent: 'cfe00e3ce4bd61727bc0615747e0c0eb12166d6b66928e7ad7f0455a7b30d467',
} as const
